#pragma once

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

namespace osmara {

// The part of the tile that the panels leave free, in pixels. In full screen it is the whole tile, because the panels
// slide away. In a framed window, they count as if they were at their edges, wherever the user has moved them: so the
// scene doesn't move with a panel.
struct FreeArea {
    glm::dvec2 from{0}, to{0};

    // The picture of the 3D view starts at the tile's corner. With this size, its middle is that of the free area.
    glm::ivec2 SizeOf3DView() const { return from + to; }
};
FreeArea FindFreeArea();   // on any thread

// Where the slice is on the screen: its offset and its zoom.
glm::dvec3 GetSlicePosition();

// Centres the slice in the free area of a framed window, with a zoom at which the template fits there in all three
// planes. `fitted` is the position that the last call has set. If the slice is somewhere else now, the user or a preset
// has moved it, and it stays there. Main thread only.
void FitSlice(const glm::dvec3& extentMm, glm::dvec3& fitted);

}
