#pragma once

#include "foundation/Guarded.h"
#include "foundation/Relaxed.h"

#include <glm/vec4.hpp>

namespace osmara {

// The plane that cuts the ray-cast volume open. The amount is where it stands, from 0 to 1 on each axis of the volume.
struct RendererClipState {
    bool enabled = false;
    glm::dvec4 normal{0, 0, 1, 1};
    glm::dvec4 amount{0.5, 0.5, 0.5, 1};
};

// What the forms tell the ray caster.
inline Guarded<RendererClipState> RendererClip;
inline Relaxed<bool> UseObliqueFlag{false};     // rays begin at a distance from the eye, instead of at the surface
inline Relaxed<bool> VolumeRenderFlag{false};   // ray casting in place of slices

}
