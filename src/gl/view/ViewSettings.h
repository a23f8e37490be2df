#pragma once

namespace osmara {

// The perspective of every 3D view, in scene units (millimetres) before the eye.
inline float VerticalFieldOfView = 60;   // degrees
inline constexpr float NearPlane = 1;
inline constexpr float FarPlane = 1536;

// Programs that write depth write the distance times this, so that slices, boxes, rays and meshes compare.
inline constexpr float DepthScale = NearPlane / FarPlane;

}
