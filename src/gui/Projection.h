#pragma once

#include <glm/mat4x4.hpp>

namespace osmara {

// These functions prepare drawing in the coordinates of the window, of one of its tiles (see WindowGeometry.h) or of
// the GUI. Afterwards, the matrix mode is GL_MODELVIEW.
void SetOrthoProjection(int width, int height);   // origin at the top left, depth -1024 to 1024
// `clipSpaceTransform` moves the whole view within the window.
void SetPerspectiveProjection(int width, int height, float verticalFieldOfViewDegrees, float near, float far,
                              const glm::dmat4& clipSpaceTransform = glm::dmat4(1));
inline glm::dmat4 OrthoMatrix{1}, PerspectiveMatrix{1};   // the latest matrix of each kind

void SetWindowViewport();   // also sets the projection, unlike SetTileViewport
void SetTileProjection();
void SetTileViewport();

void DrawTexturedQuad(double s0, double s1, double t0, double t1, double x0, double x1, double y0, double y1);
void DrawTileQuad(double s0, double s1, double t0, double t1);   // fills the current tile

// Call this once, after the main thread's OpenGL context was made. Sets the initial OpenGL state, detects stereo, and
// registers the arrow keys that change the distance between the eyes.
void InitGLState();

}
