#pragma once

namespace osmara {

// The whole program, from the start in its own folder to the last line of its log; returns the exit code.
int RunProgram(int argumentCount, char** arguments, const char* buildTime);

// What it does over and over: messages, a frame for the headset and one for the window, and the wait for the next.
void RunMainLoopPass();

}
