#pragma once

#include <GL/glew.h>

namespace osmara {

// The framebuffer that counts as "the screen" for all drawing. Normally this is the window's back buffer. While the
// picture for an eye of the headset is drawn, it is a framebuffer for that eye. Offscreen targets bind the screen again
// when they are done.
inline unsigned ScreenFramebuffer = 0;
inline unsigned ScreenDrawBuffer = GL_BACK;

// The blinking text caret: the window's timer turns it on and off.
inline bool CaretVisible = false;

}
