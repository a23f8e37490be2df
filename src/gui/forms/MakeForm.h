#pragma once

#include "foundation/Instance.h"
#include "gui/Control.h"

namespace osmara {

// Makes a form that exists once, and lets everybody find it:
//     MakeForm(DrillFormInstance, "DrillForm", top, left, width, height)
template <class T, class... Arguments>
std::shared_ptr<T> MakeForm(Instance<T>& instance, Arguments&&... arguments)
{
    const auto form = MakeControl<T>(std::forward<Arguments>(arguments)...);
    instance.Set(form);
    return form;
}

}
