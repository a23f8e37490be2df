#pragma once

#include "gl/view/DrawSettings.h"
#include "gui/tasks/GuiTaskQueue.h"

namespace osmara {

// Only the main thread may use DrawSettings. Other threads read a copy, BodyArea::GetSettings, and call this function
// to change the settings.
inline void ChangeDrawSettings(std::function<void(CurrentDrawSettings&)> change)
{
    RunOnGuiThread("ChangeDrawSettings", [change = std::move(change)] { change(*DrawSettings()); });
}

}
