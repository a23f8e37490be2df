#pragma once

#include "foundation/String.h"

namespace osmara {

// Opens the window as Settings describe it, with both contexts, the functions of OpenGL and the two background workers.
// False when one of them is missing: the log tells which, and there is no window.
bool CreateGLWindow(const String& title);

// Shows the clear colour, outside of any frame.
void ClearAndSwap();

// From here on drawing goes to the window, and offscreen targets return to it.
void DrawToWindow(unsigned buffer);

}
