#pragma once

namespace osmara {

// Sets the functions that are called at errors of the X server. Neither of them may use the display. Call
// SetDisplayLossHandlers before the display is first opened.
//
// `lost` is called when the connection or the window is lost, perhaps by several threads at once. When it returns, the
// process ends immediately with code 1. Otherwise Xlib would call exit while other threads are still running.
//
// `refused` is called at any other error, for example if a program that asked for the clipboard was closed. The program
// then continues.
void SetDisplayLossHandlers(void (*lost)(const char* reason), void (*refused)(const char* error));

}
