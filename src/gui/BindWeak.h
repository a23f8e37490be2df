#pragma once

#include <functional>
#include <memory>

namespace osmara {

// Returns a callback that calls a method of a control. `bound` are its first arguments. Use this for tasks, dialogs and
// menus, which may outlive the control: once the control is deleted, the callback does nothing. It can't be used in a
// constructor, where shared_from_this doesn't work yet.
//     PostToGuiThread("PatientSummary::OnView", BindWeak(this, &PatientSummary::OnView));
template <class T, class Method, class... Bound>
auto BindWeak(T* control, Method method, Bound... bound)
{
    const std::weak_ptr<T> weak = std::shared_ptr<T>(control->shared_from_this(), control);
    return [=](auto&&... rest) {
        using Result = decltype(std::invoke(method, std::declval<T&>(), bound..., rest...));
        const std::shared_ptr<T> living = weak.lock();
        return living ? std::invoke(method, *living, bound..., rest...) : Result();
    };
}

}
