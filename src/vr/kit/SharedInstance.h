#pragma once

#include "foundation/Instance.h"

namespace osmara {

// The one object of its kind, made when it is first asked for, on any thread. It goes with ClearInstances.
template <class T>
std::shared_ptr<T> SharedInstance()
{
    static constinit Mutex making;
    static constinit Instance<T> instance;
    if (auto object = instance.Get())
        return object;
    const MutexLock guard(making);
    if (!instance.Get())
        instance.Set(std::make_shared<T>());
    return instance.Get();
}

}
