#include "vr/InputPass.h"

#include "vr/VRDocument.h"
#include "vr/VRSettings.h"
#include "vr/kit/PrimaryControl3D.h"

#include <algorithm>

namespace osmara {

// Calls `handle` for the tracked devices of the wanted class, until one call returns true: the input is then consumed,
// and the other devices have to wait for a later pass. Also adds all devices on the way to the room, if they are new.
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

// The leading controller, on which a button was last pressed, comes first. The other one is only used if no widget has
// consumed the leader's input, and the leader doesn't point: the other thumb may merely rest on its touchpad. Returns
// whether a widget has consumed the input.
static bool HandleControllers(Interaction3D& interaction, const TrackedDevices& devices)
{
    const int leadingHand = FindLeadingHand(devices, interaction.leadingHand);
    interaction.leadingHand = leadingHand;   // for the next pass
    const auto handleLeading = [&](int index, const TrackedDevice& controller) {
        return index == leadingHand && HandleController(interaction, index, controller);
    };
    if (AddAndHandleDevices(devices, DeviceClass::Controller, handleLeading))
        return true;

    const TrackedDevice& leader = devices[leadingHand];
    const bool isLeaderPointing = leader.pose.valid && leader.state.IsTouched(TouchpadButton);
    if (isLeaderPointing)
        return false;
    const auto handleOther = [&](int index, const TrackedDevice& controller) {
        return index != leadingHand && HandleController(interaction, index, controller);
    };
    return AddAndHandleDevices(devices, DeviceClass::Controller, handleOther);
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

// Passes the input to the widgets: first that of both controllers together, then of each tracker, each controller, and
// the gaze. If the controllers' input is consumed, the gaze is ignored. Returns whether any input was consumed.
static bool HandleInput(Interaction3D& interaction, const TrackedDevices& devices)
{
    const bool useControllers = ControllerTrackingEnabled;
    const bool isConsumedByBothHands = useControllers && interaction.RawHandlers.Call(devices);
    if (isConsumedByBothHands)
        return true;
    const bool isConsumedByTracker = TrackerTrackingEnabled && HandleTrackers(interaction, devices);
    const bool isConsumedByOneHand = useControllers && HandleControllers(interaction, devices);
    if (isConsumedByOneHand)
        return true;

    const bool areHandsBusy = useControllers && IsAnyButtonInUse(devices);
    const bool useGaze = GazeTrackingEnabled && !areHandsBusy;
    const bool isConsumedByGaze = useGaze && HandleGaze(interaction, devices[HeadDevice].pose);
    return isConsumedByTracker || isConsumedByGaze;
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
