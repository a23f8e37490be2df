#pragma once

namespace osmara {

// When the X server is gone, or takes the window away, its library would call exit under the feet of all other threads.
// Instead `lost` is called, on whichever thread notices it and perhaps on several, and then the process leaves at once
// with code 1. All other refusals of the server are only told to `refused`: a program that asked for the clipboard may
// be gone before the answer. Neither may touch the display. Call this before the display is first opened.
void OnDisplayLoss(void (*lost)(const char* reason), void (*refused)(const char* what));

}
