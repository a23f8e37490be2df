#pragma once

namespace osmara {

// Covers the viewport, for programs that draw a pass over the whole target: they transform with the model-view matrix
// alone.
void DrawUnitQuad();

}
