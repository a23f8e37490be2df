#pragma once

#include <atomic>

namespace osmara {

// Only one input device draws or deforms at a time, the mouse or the headset's controllers. While one has the pen, the
// others only point.
class DrawingLock {
public:
    enum Device { Nobody, Mouse, Headset };

    bool Take(Device device)
    {
        Device former = Nobody;
        return holder.compare_exchange_strong(former, device) || former == device;
    }
    bool IsFreeFor(Device device) const
    {
        const Device now = holder;
        return now == Nobody || now == device;
    }
    // Returns whether the device had the pen.
    bool ReleaseFrom(Device device) { return holder.compare_exchange_strong(device, Nobody); }

private:
    std::atomic<Device> holder{Nobody};
};

}
