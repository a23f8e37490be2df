#include "vr/kit/Interaction3D.h"

#include "foundation/SharedInstance.h"

#include <utility>

namespace osmara {

std::shared_ptr<Interaction3D> Interaction3D::Instance()
{
    return SharedInstance<Interaction3D>();
}

TrackedDevice Interaction3D::GetDevice(int index) const
{
    TrackedDevice device;
    if (index >= 0 && index < MaxTrackedDevices)
        devices.Change([&](const TrackedDevices& all) { device = all[index]; });   // copies only this device
    return device;
}

void Interaction3D::BeginPass(const TrackedDevices& current, int64_t now)
{
    devices.Set(current);
    if (passNumber == 0)
        lastPassEnd = now;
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

bool IsIdleHand(int device)
{
    const auto isUsed = [](int hand) {
        const auto found = GetStateWithPose(hand);
        return found && (found->state.IsTouched(TouchpadButton) || found->state.ulButtonPressed != 0);
    };
    return !isUsed(device) && isUsed(device == LeftHandDevice ? RightHandDevice : LeftHandDevice);
}

std::optional<HandIndices> GetHandIndices()
{
    if (GetStateWithPose(LeftHandDevice) && GetStateWithPose(RightHandDevice))
        return HandIndices{LeftHandDevice, RightHandDevice};
    return {};
}

}
