#pragma once

class vtkBoundingBox;

namespace osmara {

struct PixelArea {
    int x = 0, y = 0, width = 0, height = 0;   // y from the bottom

    bool IsEmpty() const { return width <= 0 || height <= 0; }
};

// The part of the viewport in which the current cut plane can meet a structure in that box, one pixel more on each
// side; empty when it misses it. While a grid displaces the structures, the box is wider by its largest push. It is all
// of the viewport when the eye is among them.
PixelArea FindSectionArea(vtkBoundingBox box);

}
