#pragma once

class vtkBoundingBox;

namespace osmara {

struct PixelArea {
    int x = 0, y = 0, width = 0, height = 0;   // y from the bottom

    bool IsEmpty() const { return width <= 0 || height <= 0; }
};

// The part of the viewport in which the current cut plane can meet a structure in that box, one pixel more on each
// side; empty when it misses it. It is all of the viewport where that cannot be told: while a grid displaces the
// structures, or when the eye is among them.
PixelArea FindSectionArea(const vtkBoundingBox& box);

}
