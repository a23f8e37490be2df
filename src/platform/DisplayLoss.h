#pragma once

namespace osmara {

// Sets the functions that are called at errors of the X server. Call this before the display is first opened.
// `lost`: the connection or the window is lost. Several threads may call this. The process then ends at once with code
// 1, because Xlib would call exit while other threads are still running.
// `refused`: any other error. The program goes on: for example, a program that asked for the clipboard was closed.
// Neither function may use the display.
void OnDisplayLoss(void (*lost)(const char* reason), void (*refused)(const char* what));

}
