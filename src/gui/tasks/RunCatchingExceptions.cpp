#include "gui/tasks/RunCatchingExceptions.h"

#include "foundation/Log.h"
#include "gui/tasks/FrameRequest.h"

#include <exception>

namespace osmara {

// Afterwards a frame is drawn, because the task may have changed anything.
void RunCatchingExceptions(const String& name, const std::function<void()>& task)
{
    try {
        task();
    } catch (const std::exception& error) {
        Log("Crashed: " + name);
        Log(error.what());
    } catch (...) {
        Log("Crashed: " + name);
    }
    RequestFrame();
}

}
