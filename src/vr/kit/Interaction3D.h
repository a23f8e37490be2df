#pragma once

#include "foundation/Guarded.h"
#include "foundation/Relaxed.h"
#include "platform/headset/TrackedDevices.h"
#include "vr/kit/HandlerList.h"

#include <optional>

namespace osmara {

struct HapticPulse {
    int device, microseconds;
    bool operator==(const HapticPulse&) const = default;
};

// Where the widgets of the room hear of the devices. All handlers run on the input thread and call no OpenGL.
class Interaction3D {
public:
    static std::shared_ptr<Interaction3D> Instance();

    // In the order in which a pass calls them. The first hear of every pass, whatever is switched on or consumed.
    HandlerList<const TrackedDevices&> Followers, RawHandlers;
    HandlerList<int, const DevicePose&> TrackerHandlers;
    HandlerList<int, const DevicePose&, const ControllerState&> ControllerHandlers;
    HandlerList<int, const DevicePose&> GazeHandlers;

    // The widgets' clock, in milliseconds. It stands still during a pass, so that their steps add up to the time.
    Relaxed<int64_t> passStart{0}, lastPassEnd{0};
    Relaxed<int64_t> passNumber{0};
    int leadingHand = RightHandDevice;   // that pressed something last; the input thread's
    float SecondsOfPass() const { return float(passStart - lastPassEnd) / 1000; }

    TrackedDevice GetDevice(int index) const;   // as the latest pass saw it; any thread

    // Input thread
    void BeginPass(const TrackedDevices& current, int64_t now);
    void TriggerHapticPulse(int device, int microseconds) { pulses.push_back({device, microseconds}); }
    std::vector<HapticPulse> EndPass();

private:
    mutable Guarded<TrackedDevices> devices;
    std::vector<HapticPulse> pulses;
};

// Of the latest pass.
DeviceClass GetTrackedDeviceClass(int device);
ControllerRole GetControllerRole(int device);
std::optional<TrackedDevice> GetStateWithPose(int device);   // nothing for one that is not tracked
bool IsIdleHand(int device);                                 // only the other one touches or presses something
struct HandIndices {
    int left, right;
};
std::optional<HandIndices> GetHandIndices();   // when both are tracked

}
