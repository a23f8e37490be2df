#pragma once

#include "foundation/String.h"

namespace osmara {

// Opens the window as described by Settings, prepares OpenGL, and starts the background workers. If any of this fails,
// logs the reason and returns false.
bool CreateGLWindow(const String& title);

// Fills the window with the clear colour, without drawing a frame.
void ClearAndSwap();

// Directs all drawing to this buffer of the window, such as GL_BACK. FrameBufferObject::Unbind also returns to it.
void SetDrawBuffer(unsigned buffer);

}
