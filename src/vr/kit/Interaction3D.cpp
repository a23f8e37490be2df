#include "vr/kit/Interaction3D.h"

#include "foundation/SharedInstance.h"

#include <utility>

namespace osmara {

std::shared_ptr<Interaction3D> Interaction3D::Instance()
{
    return SharedInstance<Interaction3D>();
}

// Returns the device's state in the latest input pass. Without such a device, its class is None.
TrackedDevice Interaction3D::GetDevice(int index) const
{
    TrackedDevice device;
    if (index >= 0 && index < MaxTrackedDevices)
        devices.Change([&](const TrackedDevices& all) { device = all[index]; });   // copies only this device
    return device;
}

// Stores the devices' state for the handlers of this pass, and calls those that run in every pass. Input thread. `now`
// is a time from Milliseconds().
void Interaction3D::BeginPass(const TrackedDevices& current, int64_t now)
{
    devices.Set(current);
    const bool isFirstPass = passNumber == 0;
    if (isFirstPass)
        lastPassEnd = now;   // so that SecondsSinceLastPass returns 0
    passNumber += 1;
    passStart = now;
    EveryPassHandlers.Call(current);
}

std::vector<HapticPulse> Interaction3D::EndPass()
{
    lastPassEnd = passStart;
    return std::exchange(pulses, {});
}

DeviceClass GetTrackedDeviceClass(int device)
{
    return Interaction3D::Instance()->GetDevice(device).deviceClass;
}

ControllerRole GetControllerRole(int device)
{
    const TrackedDevice found = Interaction3D::Instance()->GetDevice(device);
    return found.deviceClass == DeviceClass::Controller ? found.role : ControllerRole::None;
}

std::optional<TrackedDevice> GetStateWithPose(int device)
{
    const TrackedDevice found = Interaction3D::Instance()->GetDevice(device);
    return found.pose.valid ? std::optional(found) : std::nullopt;
}

// `hand` is LeftHandDevice or RightHandDevice. A thumb that merely touches the touchpad counts, too.
bool IsOnlyOtherHandUsed(int hand)
{
    const auto isUsed = [](int device) {
        const auto found = GetStateWithPose(device);   // nullopt if it is not tracked
        return found && (found->state.IsTouched(TouchpadButton) || found->state.ulButtonPressed != 0);
    };
    const int otherHand = hand == LeftHandDevice ? RightHandDevice : LeftHandDevice;
    return !isUsed(hand) && isUsed(otherHand);
}

std::optional<HandIndices> GetHandIndices()
{
    if (GetStateWithPose(LeftHandDevice) && GetStateWithPose(RightHandDevice))
        return HandIndices{LeftHandDevice, RightHandDevice};
    return {};
}

}
