#pragma once

#include <GL/glew.h>

namespace osmara {

// Where "the screen" is for everything that draws: the window's back buffer, or the eye of a headset while that is
// drawn. The window and the headset set these, offscreen targets bind them again when they are done.
inline unsigned ScreenFramebuffer = 0;
inline unsigned ScreenDrawBuffer = GL_BACK;

// The blinking text caret: the window's timer turns it on and off.
inline bool CaretVisible = false;

}
