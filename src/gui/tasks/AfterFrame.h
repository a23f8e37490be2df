#pragma once

#include <functional>

namespace osmara {

// For the rare work that draws whole frames itself, which must not happen in the middle of one: the main loop runs it
// when a frame is on the screen. From any thread. Everything else is a GUI task.
void PostAfterFrame(std::function<void()> task);

void RunTasksAfterFrame();   // main loop

}
