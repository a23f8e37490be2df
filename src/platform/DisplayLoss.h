#pragma once

namespace osmara {

// When the X server is gone, or takes the window away, its library would call exit under the feet of all other threads.
// Instead the handler is called, on whichever thread notices it and perhaps on several, and then the process leaves at
// once with code 1. The handler must not touch the display. Call this before the display is first opened.
void OnDisplayLoss(void (*handler)(const char* reason));

}
