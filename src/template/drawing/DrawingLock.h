#pragma once

#include <atomic>

namespace osmara {

// Only one input device draws or deforms at a time, the mouse or the headset's controllers. While one holds the lock,
// the others only point.
class DrawingLock {
public:
    enum Device { Nobody, Mouse, Headset };

    // Returns whether the device holds the lock now; false if another device does.
    bool TryAcquire(Device device)
    {
        Device current = Nobody;   // compare_exchange_strong stores the holder here unless it is Nobody
        const bool wasFree = holder.compare_exchange_strong(current, device);
        return wasFree || current == device;
    }
    bool IsFreeFor(Device device) const
    {
        const Device current = holder;
        return current == Nobody || current == device;
    }
    // Returns whether the device held the lock.
    bool Release(Device device) { return holder.compare_exchange_strong(device, Nobody); }

private:
    std::atomic<Device> holder{Nobody};
};

}
