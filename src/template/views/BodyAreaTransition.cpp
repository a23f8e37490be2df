// Animates the views, one step in every frame.

#include "template/BodyArea.h"

#include "foundation/DateTime.h"
#include "foundation/Settings.h"
#include "gui/tasks/FrameRequest.h"
#include "template/ChangeDrawSettings.h"
#include "template/views/FreeArea.h"

#include <glm/common.hpp>
#include <glm/gtc/constants.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {
namespace {

// The values of the camera that are animated.
constexpr double CameraPose::*Lengths[] = {&CameraPose::PanX, &CameraPose::PanY, &CameraPose::Distance};
constexpr double CameraPose::*Angles[] = {&CameraPose::Yaw, &CameraPose::Pitch, &CameraPose::Roll};

// The mouse modes, which stay as they are when a stored presentation is shown. Otherwise the user's next drag could
// move the template unexpectedly.
constexpr bool CurrentDrawSettings::*MouseModes[] = {
    &CurrentDrawSettings::DrawingMode,  &CurrentDrawSettings::EraseMode,  &CurrentDrawSettings::RoiDrawMode,
    &CurrentDrawSettings::FollowClick,  &CurrentDrawSettings::PanViews,   &CurrentDrawSettings::RotateViews,
    &CurrentDrawSettings::AlignAnatomy, &CurrentDrawSettings::AlignImages};

// Moves the value towards its target by at most `maxStep`. Returns whether it has arrived there.
bool StepTowards(double& value, double target, double maxStep)
{
    value += std::clamp(target - value, -maxStep, maxStep);
    return std::abs(target - value) <= 1e-6;
}

// Returns whether all three coordinates have arrived.
bool StepPointTowards(glm::dvec4& point, const glm::dvec4& target, double maxStep)
{
    bool hasArrived = true;
    for (int axis = 0; axis < 3; ++axis)
        hasArrived &= StepTowards(point[axis], target[axis], maxStep);
    return hasArrived;
}

// Returns whether all animated values have arrived.
bool StepCameraTowards(CameraPose& pose, const CameraPose& target, double maxStep)
{
    bool hasArrived = true;
    for (const auto length : Lengths)
        hasArrived &= StepTowards(pose.*length, target.*length, maxStep);
    for (const auto angle : Angles) {
        // Start from the equivalent angle that is at most half a turn away.
        pose.*angle = target.*angle + std::remainder(pose.*angle - target.*angle, 360.0);
        hasArrived &= StepTowards(pose.*angle, target.*angle, maxStep);
    }
    return hasArrived;
}

// Changes only the settings that can be animated. Returns whether these have arrived.
bool StepSettingsTowards(CurrentDrawSettings& current, const CurrentDrawSettings& target, double maxStep)
{
    const CurrentDrawSettings difference = CurrentDrawSettings::Difference(target, current);
    current.Add(CurrentDrawSettings::ClampStep(difference, float(maxStep)));
    return current.HasArrived(target);
}

// The settings of a stored view as they should be now: they fit this window, and keep the user's mouse modes.
CurrentDrawSettings AdaptStoredSettings(const CurrentDrawSettings& stored, const CurrentDrawSettings& current,
                                        const glm::dvec3& extentMm)
{
    CurrentDrawSettings adapted = FitSliceToFreeArea(stored, extentMm);
    for (const auto mode : MouseModes)
        adapted.*mode = current.*mode;
    return adapted;
}

}

// Shows a stored view that the user has chosen. Some settings, such as which views are shown, change at once. The
// others are animated: StepViewTransition moves them in every frame. `transitionActive` is set last, because from then
// on the main thread reads `transition`.
void BodyArea::ApplyPresentationSetting(const CurrentDrawSettings& settings, const Camera& camera,
                                        const glm::dvec3& clickInTemplate)
{
    transition.Set({.settings = settings, .camera = camera.Pose(), .clickInTemplate = clickInTemplate});
    ChangeDrawSettings([settings](CurrentDrawSettings& current) { current.CopyFieldsSetBeforeAnimation(settings); });
    transitionActive = true;
}

// Returns whether the desktop's camera has arrived.
static bool StepMainCameraTowards(const CameraPose& target, double maxStep)
{
    bool hasArrived = false;
    CameraMap.FindOrMake("MainView")->Change([&](CameraPose& pose) {
        hasArrived = StepCameraTowards(pose, target, maxStep);
    });
    return hasArrived;
}

// Returns whether the click position has arrived. The views aren't centred on it: that would also move the target in
// view space, and the animation would never end.
bool BodyArea::StepClickTowards(const glm::dvec3& targetInTemplate, double maxStep)
{
    glm::dvec4 click = GetClickPosition();
    const glm::dvec4 target = GetCurrentMatrices().ViewFromTemplate() * glm::dvec4(targetInTemplate, 1);
    const bool hasArrived = StepPointTowards(click, target, maxStep);
    SetClickWithoutCentring(click);
    return hasArrived;
}

// Moves the camera, the click position and the draw settings one step towards the stored view that the user has chosen.
// Called in every frame; does nothing unless such a transition is active. It ends when all three have arrived.
void BodyArea::StepViewTransition()
{
    if (!transitionActive)
        return;
    const Transition stored = transition.Get();   // read again in each frame, because it may change on the way
    const auto current = DrawSettings();
    const CurrentDrawSettings target = AdaptStoredSettings(stored.settings, *current, GetExtentMm());
    RequestFrame();

    constexpr double changePerSecond = 25;   // in millimetres, degrees, pixels or the unit of the setting
    const bool isImmediate = transitionImmediate;
    const double maxStep = isImmediate ? std::numeric_limits<float>::max() : changePerSecond * Settings::FrameSeconds;
    const bool hasCameraArrived = StepMainCameraTowards(stored.camera, maxStep);
    const bool hasClickArrived = StepClickTowards(stored.clickInTemplate, maxStep);
    const bool haveSettingsArrived = StepSettingsTowards(*current, target, maxStep);
    if (!isImmediate && !(hasCameraArrived && hasClickArrived && haveSettingsArrived))
        return;

    *current = target;   // including everything that is not animated
    transitionActive = false;
    const bool wasCentredOnClick = stored.settings.FollowClick;
    if (wasCentredOnClick)
        CentreOnClickIfTracking();
}

// Ten seconds after the user has last dragged the 3D view, it begins to sway in a small circle, once in eight seconds.
void BodyArea::UpdateIdleSway()
{
    constexpr int64_t idleMsBeforeSway = 10000, circleMs = 8000;
    const int64_t idleMs = Milliseconds() - lastInteraction;
    const double fractionOfCircle = double((idleMs - idleMsBeforeSway) % circleMs) / circleMs;
    const double angle = fractionOfCircle * glm::two_pi<double>();
    const double radiusDegrees = idleMs < idleMsBeforeSway ? 0 : 5;
    CameraMap.FindOrMake("MainView")->Change([&](CameraPose& pose) {
        pose.YawOffset = radiusDegrees * std::cos(angle);
        pose.PitchOffset = radiusDegrees * std::sin(angle);
        pose.RollOffset = 0;
    });
}

}
