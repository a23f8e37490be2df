#pragma once

#include "foundation/Mutex.h"

#include <memory>
#include <utility>

namespace osmara {

// Lists every Instance that was ever set, so that the program can let all of them go before it ends.
class AnyInstance {
public:
    virtual void Clear() = 0;

protected:
    void Remember();

private:
    bool remembered = false;
};

// Empties all instances, the latest first.
void ClearInstances();

// A process-wide object that any thread may ask for:
//     inline Instance<DrillForm> DrillFormInstance;
//     if (const auto form = DrillFormInstance.Get())
//         form->Hide();
// It is empty before the object is made and after the program let it go, so look before you use it.
template <class T>
class Instance final : public AnyInstance {
public:
    constexpr Instance() = default;
    Instance(const Instance&) = delete;

    std::shared_ptr<T> Get() const
    {
        MutexLock guard(lock);
        return object;
    }

    void Set(std::shared_ptr<T> newObject)
    {
        {
            MutexLock guard(lock);
            object.swap(newObject);
        }
        Remember();
        // The former object goes here, outside the lock.
    }

    void Clear() override { Set(nullptr); }

private:
    mutable Mutex lock;   // guards object
    std::shared_ptr<T> object;
};

}
