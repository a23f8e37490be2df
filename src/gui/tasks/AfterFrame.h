#pragma once

#include <functional>

namespace osmara {

// Only for a task that draws whole frames itself, and so must not run while another frame is being drawn. The main loop
// runs it as soon as that frame is on the screen. May be called on any thread. For all other tasks, use
// PostToGuiThread.
void PostAfterFrame(std::function<void()> task);

void RunTasksAfterFrame();   // only for the main loop

}
