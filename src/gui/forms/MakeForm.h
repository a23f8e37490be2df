#pragma once

#include "foundation/Instance.h"
#include "gui/Control.h"

namespace osmara {

// Makes a form of which there is only one, and stores it in its Instance.
template <class T, class... Arguments>
std::shared_ptr<T> MakeForm(Instance<T>& instance, Arguments&&... arguments)
{
    const auto form = MakeControl<T>(std::forward<Arguments>(arguments)...);
    instance.Set(form);
    return form;
}

}
