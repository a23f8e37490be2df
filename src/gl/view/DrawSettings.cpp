#include "gl/view/DrawSettings.h"

#include "foundation/SharedInstance.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

namespace osmara {
namespace {

using Settings = CurrentDrawSettings;

// The animated fields. The first list has those that are measured in pixels or degrees. The others are factors, in
// which already a hundredth is visible, so they change in smaller steps.
constexpr double Settings::*AnimatedOffsets[] = {&Settings::ViewOffsetX, &Settings::ViewOffsetY, &Settings::ViewRoll};
constexpr float Settings::*AnimatedFactors[] = {
    &Settings::ViewZoom,           &Settings::Magnify2DX,         &Settings::Magnify2DY,
    &Settings::LeftOpacity2D,      &Settings::RightOpacity2D,     &Settings::LeftScanOpacity2D,
    &Settings::RightScanOpacity2D, &Settings::StructureOpacity3D, &Settings::SliceAlpha3D,
};

}

CurrentDrawSettings::CurrentDrawSettings(int tileWidth, int tileHeight)
    : ViewOffsetX(tileWidth / 3.0), ViewOffsetY(tileHeight / 3.0),
      ViewZoom(static_cast<float>(0.75 * tileHeight / std::sqrt(3.0)))
{
}

bool CurrentDrawSettings::operator==(const CurrentDrawSettings& other) const
{
    static_assert(std::is_trivially_copyable_v<CurrentDrawSettings>, "equal bytes are equal fields");
    CurrentDrawSettings left = *this, right = other;
    __builtin_clear_padding(&left);   // the bytes between the fields may differ
    __builtin_clear_padding(&right);
    return std::memcmp(&left, &right, sizeof left) == 0;
}

// Subtracts only the animated fields. The others are copied from `a`.
CurrentDrawSettings CurrentDrawSettings::Difference(const CurrentDrawSettings& a, const CurrentDrawSettings& b)
{
    CurrentDrawSettings difference = a;
    for (const auto field : AnimatedOffsets)
        difference.*field -= b.*field;
    for (const auto field : AnimatedFactors)
        difference.*field -= b.*field;
    return difference;
}

// Limits how far the animated fields change in one frame. A step of 1 allows 10 pixels or degrees, but only 0.01 for
// zoom, stretches and opacities, where this is already visible.
CurrentDrawSettings CurrentDrawSettings::ClampStep(const CurrentDrawSettings& difference, float step)
{
    const float maxOffsetChange = 10 * step;   // pixels or degrees
    const float maxFactorChange = step / 100;
    CurrentDrawSettings clamped = difference;
    for (const auto field : AnimatedOffsets)
        clamped.*field = std::clamp(static_cast<float>(difference.*field), -maxOffsetChange, maxOffsetChange);
    for (const auto field : AnimatedFactors)
        clamped.*field = std::clamp(difference.*field, -maxFactorChange, maxFactorChange);
    return clamped;
}

// Adds only the animated fields. The others stay as they are.
void CurrentDrawSettings::Add(const CurrentDrawSettings& difference)
{
    for (const auto field : AnimatedOffsets)
        this->*field += difference.*field;
    for (const auto field : AnimatedFactors)
        this->*field += difference.*field;
}

// Whether the animation has reached its target. Repeated additions of floats never hit it exactly.
bool CurrentDrawSettings::HasArrived(const CurrentDrawSettings& target) const
{
    constexpr double relativeTolerance = 1e-6;
    const auto isNearTarget = [&](auto field) {
        const double targetValue = target.*field;
        return std::abs(this->*field - targetValue) <= relativeTolerance * std::max(std::abs(targetValue), 1.0);
    };
    return std::ranges::all_of(AnimatedOffsets, isNearTarget) && std::ranges::all_of(AnimatedFactors, isNearTarget);
}

// Copies what changes at once when the user restores a saved view, such as which views are shown and whether they are
// mirrored. Other fields that aren't animated, such as light and colours, follow at the end of the animation, when
// BodyArea copies the whole view.
void CurrentDrawSettings::CopyFieldsSetBeforeAnimation(const CurrentDrawSettings& stored)
{
    constexpr bool Settings::*fields[] = {
        &Settings::WheelStepsSlices,      &Settings::Show2DView,    &Settings::Show3DView, &Settings::TransitionCleared,
        &Settings::Render3DView,          &Settings::LinkStretches, &Settings::ShowNames,  &Settings::ShowCoordinates,
        &Settings::FlipAnteriorPosterior, &Settings::FlipLeftRight,
    };
    for (const auto field : fields)
        this->*field = stored.*field;
}

std::shared_ptr<CurrentDrawSettings> DrawSettings()
{
    return SharedInstance<CurrentDrawSettings>();
}

}
