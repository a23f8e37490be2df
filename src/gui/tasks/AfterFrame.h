#pragma once

#include <functional>

namespace osmara {

// The main loop runs the task as soon as the current frame is on the screen. Only for tasks that draw whole frames
// themselves, and so can't run in the middle of one. For all others, use PostToGuiThread. May be called on any thread.
void PostAfterFrame(std::function<void()> task);

void RunTasksAfterFrame();   // only for the main loop

}
