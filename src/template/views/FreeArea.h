#pragma once

#include "gui/input/MouseEventArgs.h"

#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

namespace osmara {

struct CurrentDrawSettings;

// The limits of CurrentDrawSettings::ViewZoom, for the mouse wheel and for FitSliceToFreeArea.
inline constexpr double SmallestViewZoom = 0.5, LargestViewZoom = 32;

// The part of the tile (see WindowGeometry.h) that the panels leave free, in pixels. In full screen it is the whole
// tile, because the panels slide away. In a framed window, the panels count as if they were at the window's edges, so
// that the scene doesn't move with a panel.
struct FreeArea {
    glm::dvec2 from{0}, to{0};
};
FreeArea FindFreeArea();

// The transform, in clip space, that moves the 3D view's middle to that of the free area. It also makes the view
// smaller, so that the view's upper edge stays at the top of the tile.
glm::dmat4 FreeAreaTransform();
// Converts a point of the tile to the point that would show the same without FreeAreaTransform, as for picking.
MouseEventArgs UndoFreeAreaTransform(MouseEventArgs event);

// Returns the settings with the slice moved and zoomed to the free area of a framed window. At first, the template fits
// there in all three planes, and the user's pan and zoom are relative to that. The given settings may come from a
// window of another size. In full screen, nothing changes.
CurrentDrawSettings FitSliceToFreeArea(const CurrentDrawSettings& settings, const glm::dvec3& extentMm);

}
