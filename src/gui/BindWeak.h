#pragma once

#include <functional>
#include <memory>

namespace osmara {

// A control's method, with its first arguments, for whoever may call it later than the control lives: a task, a dialog,
// a menu. By then it does nothing, and answers false or 0. It does not keep the control. Not in a constructor.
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
