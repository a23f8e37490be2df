#include "vr/InputPass.h"

#include "vr/VRDocument.h"
#include "vr/VRSettings.h"
#include "vr/kit/PrimaryControl3D.h"

#include <algorithm>

namespace osmara {

// Calls `offer` for the tracked devices of a class, until it returns true because it has consumed the input.
template <class Function>
static bool OfferEach(const TrackedDevices& devices, DeviceClass wanted, Function offer)
{
    for (int index = HeadDevice + 1; index < MaxTrackedDevices; ++index) {
        const TrackedDevice& device = devices[index];
        if (!device.pose.valid)
            continue;
        VRDocument::Instance()->EnsureController(index);
        if (device.deviceClass == wanted && offer(index, device))
            return true;
    }
    return false;
}

static bool OfferTrackers(Interaction3D& interaction, const TrackedDevices& devices)
{
    return OfferEach(devices, DeviceClass::Tracker, [&](int index, const TrackedDevice& tracker) {
        return interaction.TrackerHandlers.Call(index, tracker.pose);
    });
}

// If both thumbs touch their touchpads, only one controller points: the one on which a button was last pressed. The
// other thumb may merely rest on its touchpad, and must not interfere.
static bool OfferControllers(Interaction3D& interaction, const TrackedDevices& devices)
{
    const auto presses = [&](int hand) { return devices[hand].pose.valid && devices[hand].state.ulButtonPressed != 0; };
    int& leader = interaction.leadingHand;
    for (const int hand : {LeftHandDevice, RightHandDevice})
        if (presses(hand) && !presses(leader))
            leader = hand;

    const auto pointer = PrimaryControl3D::Instance();
    const auto offer = [&](bool leads) {
        return OfferEach(devices, DeviceClass::Controller, [&](int index, const TrackedDevice& controller) {
            if ((index == leader) != leads)
                return false;
            if (controller.state.IsTouched(TouchpadButton) || (presses(index) && pointer->WasMovedByAnother(index)))
                pointer->Pick(index, Ray(controller.pose));
            return interaction.ControllerHandlers.Call(index, controller.pose, controller.state);
        });
    };
    const bool leaderPoints = devices[leader].pose.valid && devices[leader].state.IsTouched(TouchpadButton);
    return offer(true) || (!leaderPoints && offer(false));
}

static bool OfferGaze(Interaction3D& interaction, const DevicePose& head)
{
    if (!head.valid)
        return false;
    PrimaryControl3D::Instance()->Pick(HeadDevice, Ray(head));
    return interaction.GazeHandlers.Call(HeadDevice, head);
}

static bool IsAnyButtonActive(const TrackedDevices& devices)
{
    return std::ranges::any_of(devices, [](const TrackedDevice& device) {
        return device.state.ulButtonPressed != 0 || device.state.ulButtonTouched != 0;
    });
}

static bool Dispatch(Interaction3D& interaction, const TrackedDevices& devices)
{
    const bool withControllers = ControllerTrackingEnabled;
    if (withControllers && interaction.RawHandlers.Call(devices))
        return true;
    const bool byTrackers = TrackerTrackingEnabled && OfferTrackers(interaction, devices);
    if (withControllers && OfferControllers(interaction, devices))
        return true;
    const bool handsRest = !withControllers || !IsAnyButtonActive(devices);
    return (handsRest && GazeTrackingEnabled && OfferGaze(interaction, devices[HeadDevice].pose)) || byTrackers;
}

InputResult RunInputPass(const TrackedDevices& devices, int64_t now)
{
    const auto interaction = Interaction3D::Instance();
    interaction->BeginPass(devices, now);
    const bool consumed = Dispatch(*interaction, devices);
    return {consumed, interaction->EndPass()};
}

}
