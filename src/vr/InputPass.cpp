#include "vr/InputPass.h"

#include "vr/VRDocument.h"
#include "vr/VRSettings.h"
#include "vr/kit/PrimaryControl3D.h"

#include <algorithm>

namespace osmara {

// Adds each tracked device to the room, unless it is there already, and calls `handle` for those of the wanted class.
// Once `handle` returns true, the input is consumed, and the remaining devices have to wait for a later pass.
template <class Handler>
static bool AddAndHandleDevices(const TrackedDevices& devices, DeviceClass wantedClass, Handler handle)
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
    return AddAndHandleDevices(devices, DeviceClass::Tracker, [&](int index, const TrackedDevice& tracker) {
        return interaction.TrackerHandlers.Call(index, tracker.pose);
    });
}

static bool IsPressingButton(const TrackedDevice& device)
{
    return device.pose.valid && device.state.ulButtonPressed != 0;
}

// Moves the pointer if the controller points, and then passes its input to the widgets. Both controllers share the
// pointer, so the one on which a button is pressed takes it back: the button must act on what this controller points
// at.
static bool HandleController(Interaction3D& interaction, int index, const TrackedDevice& controller)
{
    const auto pointer = PrimaryControl3D::Instance();
    const bool isPointing = controller.state.IsTouched(TouchpadButton);
    const bool takesPointerBack = IsPressingButton(controller) && pointer->WasMovedByOtherDevice(index);
    if (isPointing || takesPointerBack)
        pointer->Pick(index, Ray(controller.pose));
    return interaction.ControllerHandlers.Call(index, controller.pose, controller.state);
}

// Returns the controller on which a button was last pressed. While it is pressed, the other one can't become the
// leader.
static int FindLeadingHand(const TrackedDevices& devices, int previousLeader)
{
    int leader = previousLeader;
    for (const int hand : {LeftHandDevice, RightHandDevice})
        if (IsPressingButton(devices[hand]) && !IsPressingButton(devices[leader]))
            leader = hand;
    return leader;
}

// The leading controller comes first. While it points, the other one is ignored, because that thumb may merely rest on
// its touchpad.
static bool HandleControllers(Interaction3D& interaction, const TrackedDevices& devices)
{
    const int leadingHand = FindLeadingHand(devices, interaction.leadingHand);
    interaction.leadingHand = leadingHand;   // for the next pass
    const auto handleLeading = [&](int index, const TrackedDevice& controller) {
        return index == leadingHand && HandleController(interaction, index, controller);
    };
    const auto handleOthers = [&](int index, const TrackedDevice& controller) {
        return index != leadingHand && HandleController(interaction, index, controller);
    };
    if (AddAndHandleDevices(devices, DeviceClass::Controller, handleLeading))
        return true;
    const TrackedDevice& leader = devices[leadingHand];
    const bool isLeaderPointing = leader.pose.valid && leader.state.IsTouched(TouchpadButton);
    return !isLeaderPointing && AddAndHandleDevices(devices, DeviceClass::Controller, handleOthers);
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

// Passes the input to the handlers of each kind that is switched on, in this order. Returns whether any of them has
// consumed it. That ends the pass, except that the controllers and the gaze can be used together with a tracker.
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
