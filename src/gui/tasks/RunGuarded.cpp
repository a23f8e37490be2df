#include "gui/tasks/RunGuarded.h"

#include "foundation/Log.h"
#include "gui/tasks/FrameRequest.h"

#include <exception>

namespace osmara {

void RunGuarded(const String& name, const std::function<void()>& task)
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
