#include "vr/InputPass.h"

#include "vr/VRDocument.h"
#include "vr/VRSettings.h"
#include "vr/kit/PrimaryControl3D.h"

#include <algorithm>

namespace osmara {

// Calls `handle` for the tracked devices of one class, until it returns true because it has consumed the input. On the
// way, also adds tracked devices of the other classes to the room.
template <class Handler>
static bool HandleEachDevice(const TrackedDevices& devices, DeviceClass wantedClass, Handler handle)
{
    for (int index = HeadDevice + 1; index < MaxTrackedDevices; ++index) {
        const TrackedDevice& device = devices[index];
        if (!device.pose.valid)
            continue;
        VRDocument::Instance()->EnsureController(index);
        if (device.deviceClass == wantedClass && handle(index, device))
            return true;
    }
    return false;
}

static bool HandleTrackers(Interaction3D& interaction, const TrackedDevices& devices)
{
    return HandleEachDevice(devices, DeviceClass::Tracker, [&](int index, const TrackedDevice& tracker) {
        return interaction.TrackerHandlers.Call(index, tracker.pose);
    });
}

static bool IsPressingButton(const TrackedDevice& device)
{
    return device.pose.valid && device.state.ulButtonPressed != 0;
}

// A controller points while its touchpad is touched. While one of its buttons is pressed, it also takes the pointer
// back from the other controller, so that the button acts on what this one points at.
static bool HandleController(Interaction3D& interaction, int index, const TrackedDevice& controller)
{
    const auto pointer = PrimaryControl3D::Instance();
    const bool isPointing = controller.state.IsTouched(TouchpadButton);
    if (isPointing || (IsPressingButton(controller) && pointer->WasMovedByOtherDevice(index)))
        pointer->Pick(index, Ray(controller.pose));
    return interaction.ControllerHandlers.Call(index, controller.pose, controller.state);
}

// If both thumbs touch their touchpads, only the leading controller points: the one on which a button was last pressed.
// The other thumb may merely rest on its touchpad, and must not interfere.
static bool HandleControllers(Interaction3D& interaction, const TrackedDevices& devices)
{
    int& leadingHand = interaction.leadingHand;
    for (const int hand : {LeftHandDevice, RightHandDevice})
        if (IsPressingButton(devices[hand]) && !IsPressingButton(devices[leadingHand]))
            leadingHand = hand;

    const auto handleLeading = [&](int index, const TrackedDevice& controller) {
        return index == leadingHand && HandleController(interaction, index, controller);
    };
    const auto handleOthers = [&](int index, const TrackedDevice& controller) {
        return index != leadingHand && HandleController(interaction, index, controller);
    };
    if (HandleEachDevice(devices, DeviceClass::Controller, handleLeading))
        return true;
    const TrackedDevice& leader = devices[leadingHand];
    const bool isLeaderPointing = leader.pose.valid && leader.state.IsTouched(TouchpadButton);
    return !isLeaderPointing && HandleEachDevice(devices, DeviceClass::Controller, handleOthers);
}

// Points along the wearer's line of sight. Returns whether a widget has consumed the input.
static bool HandleGaze(Interaction3D& interaction, const DevicePose& head)
{
    if (!head.valid)
        return false;
    PrimaryControl3D::Instance()->Pick(HeadDevice, Ray(head));
    return interaction.GazeHandlers.Call(HeadDevice, head);
}

static bool IsAnyButtonInUse(const TrackedDevices& devices)
{
    return std::ranges::any_of(devices, [](const TrackedDevice& device) {
        return device.state.ulButtonPressed != 0 || device.state.ulButtonTouched != 0;
    });
}

// Passes the input to the handlers of each kind that is switched on, until one has consumed it. The gaze comes last,
// and only while the hands rest. Trackers are an exception: they keep neither the controllers nor the gaze from being
// used.
static bool HandleInput(Interaction3D& interaction, const TrackedDevices& devices)
{
    const bool useControllers = ControllerTrackingEnabled;
    if (useControllers && interaction.RawHandlers.Call(devices))
        return true;
    const bool isConsumedByTracker = TrackerTrackingEnabled && HandleTrackers(interaction, devices);
    if (useControllers && HandleControllers(interaction, devices))
        return true;

    const bool areHandsResting = !useControllers || !IsAnyButtonInUse(devices);
    const bool isConsumedByGaze =
        areHandsResting && GazeTrackingEnabled && HandleGaze(interaction, devices[HeadDevice].pose);
    return isConsumedByGaze || isConsumedByTracker;
}

// Called up to a thousand times a second on the input thread.
InputResult RunInputPass(const TrackedDevices& devices, int64_t now)
{
    const auto interaction = Interaction3D::Instance();
    interaction->BeginPass(devices, now);
    const bool consumed = HandleInput(*interaction, devices);
    return {consumed, interaction->EndPass()};
}

}
