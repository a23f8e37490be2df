#pragma once

namespace osmara {

// Draws a quad over the whole viewport, for full-screen passes. The vertex shader must multiply its corners by the
// model-view matrix, but not by the projection matrix.
void DrawUnitQuad();

}
