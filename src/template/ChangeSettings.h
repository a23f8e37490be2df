#pragma once

#include "gl/view/DrawSettings.h"
#include "gui/tasks/GuiTaskQueue.h"

namespace osmara {

// The draw settings belong to the main thread: others look at those of the last frame, and change them so.
inline void ChangeSettings(std::function<void(CurrentDrawSettings&)> change)
{
    RunOnGuiThread("ChangeSettings", [change = std::move(change)] { change(*DrawSettings()); });
}

}
