// Movements of the views that run by themselves, a step in every frame.

#include "template/BodyArea.h"

#include "foundation/DateTime.h"
#include "foundation/Settings.h"
#include "template/ChangeSettings.h"

#include <glm/common.hpp>
#include <glm/gtc/constants.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {
namespace {

constexpr double CameraPose::*Gliding[] = {&CameraPose::PanX, &CameraPose::PanY,  &CameraPose::Distance,
                                           &CameraPose::Yaw,  &CameraPose::Pitch, &CameraPose::Roll};

}

void BodyArea::ApplyPresentationSetting(const CurrentDrawSettings& settings, const Camera& camera, const glm::dvec4& click)
{
    transition.Set({settings, camera.Pose(), click});
    ChangeSettings([settings](CurrentDrawSettings& current) { current.TakeSwitches(settings); });
    transitionActive = true;
}

void BodyArea::StepViewTransition()
{
    const auto current = DrawSettings();
    if (!transitionActive || !current)
        return;
    Transition target = transition.Get();
    target.settings.TransitionCleared = current->TransitionCleared = false;
    const double step = transitionImmediate ? std::numeric_limits<float>::max() : 25.0 * Settings::FrameSeconds;

    bool arrived = true;
    const auto glide = [&](double& value, double wanted) {
        value += std::clamp(wanted - value, -step, step);
        arrived &= std::abs(wanted - value) <= 1e-6;
    };
    CameraMap.FindOrMake("MainView")->Change([&](CameraPose& pose) {
        for (const auto field : Gliding)
            glide(pose.*field, target.camera.*field);
    });
    glm::dvec4 click = GetClickPosition();
    for (int axis = 0; axis < 3; ++axis)
        glide(click[axis], target.click[axis]);
    SetClickPosition(click);
    current->Add(CurrentDrawSettings::ClampStep(CurrentDrawSettings::Difference(target.settings, *current), float(step)));

    if (arrived && (transitionImmediate || current->HasArrived(target.settings))) {
        *current = target.settings;   // with all that does not glide
        transitionActive = false;
    }
}

// After ten seconds without a hand on it the 3D view swings in a small circle, once in eight seconds.
void BodyArea::UpdateIdleSway()
{
    constexpr int64_t patience = 10000, turn = 8000;
    const int64_t idle = Milliseconds() - lastInteraction;
    const double angle = double((idle - patience) % turn) / turn * glm::two_pi<double>(), reach = idle < patience ? 0 : 5;
    CameraMap.FindOrMake("MainView")->Change([&](CameraPose& pose) {
        pose.YawOffset = reach * std::cos(angle);
        pose.PitchOffset = reach * std::sin(angle);
        pose.RollOffset = 0;
    });
}

}
