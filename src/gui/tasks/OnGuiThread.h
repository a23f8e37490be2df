#pragma once

#include "gui/BindWeak.h"
#include "gui/tasks/GuiTaskQueue.h"

namespace osmara {

// Returns a handler for a signal that is sent on any thread, such as that of the mouse input. It lets the main thread
// call a method of a control in the next frame, with the arguments `bound`, unless the control was deleted by then.
//     Listen(viewButton->clicked, OnGuiThread("PatientSummary::OnView", this, &PatientSummary::OnView));
template <class T, class Method, class... Bound>
auto OnGuiThread(const char* taskName, T* control, Method method, Bound... bound)
{
    return [taskName, task = BindWeak(control, method, bound...)](const auto&...) { PostToGuiThread(taskName, task); };
}

}
