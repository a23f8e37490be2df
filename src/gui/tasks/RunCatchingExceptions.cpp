#include "gui/tasks/RunCatchingExceptions.h"

#include "foundation/Log.h"
#include "gui/tasks/FrameRequest.h"

#include <exception>

namespace osmara {

// Afterwards a frame is drawn, because the task may have changed anything.
bool RunCatchingExceptions(const String& name, const std::function<void()>& task)
{
    bool isComplete = false;
    try {
        task();
        isComplete = true;
    } catch (const std::exception& error) {
        Log("Crashed: " + name);
        Log(error.what());
    } catch (...) {
        Log("Crashed: " + name);
    }
    RequestFrame();
    return isComplete;
}

}
