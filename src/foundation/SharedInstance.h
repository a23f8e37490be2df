#pragma once

#include "foundation/Instance.h"

namespace osmara {

template <class T>
inline constinit Instance<T> InstanceOf;

// The one object of its kind, made when it is first asked for, on any thread. It goes with ClearInstances.
template <class T>
std::shared_ptr<T> SharedInstance()
{
    static constinit Mutex making;
    Instance<T>& instance = InstanceOf<T>;
    if (auto object = instance.Get())
        return object;
    const MutexLock guard(making);
    if (!instance.Get())
        instance.Set(std::make_shared<T>());
    return instance.Get();
}

}
