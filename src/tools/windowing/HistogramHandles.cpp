#include "tools/windowing/HistogramHandles.h"

#include <algorithm>
#include <cmath>

namespace osmara {

static constexpr double ReachInPixels = 6;

// `x` is 0 at the left edge of the plot, and 1 at its right edge. If several lines are at the same position, the first
// one in the order threshold, lower, upper is returned.
ValueLine HitTestWindow(const ValueLines& lines, double x, int plotWidth)
{
    ValueLine nearestLine = ValueLine::None;
    double nearestDistance = INFINITY;
    const auto tryLine = [&](ValueLine line, float value) {
        const double distance = std::abs(std::clamp(value, 0.0f, 1.0f) - x);
        if (distance <= ReachInPixels / plotWidth && distance < nearestDistance) {
            nearestLine = line;
            nearestDistance = distance;
        }
    };
    tryLine(ValueLine::Threshold, lines.threshold);
    if (lines.hasValueWindow) {
        tryLine(ValueLine::Lower, lines.lower);
        tryLine(ValueLine::Upper, lines.upper);
    }
    return nearestLine;
}

// Among the points within reach, returns the one whose x is nearest.
std::shared_ptr<TransferFunctionPreset> FindPresetAt(const UseTransferFunction::Presets& sorted,
                                                     const glm::dvec2& position, const glm::ivec2& plotSize)
{
    std::shared_ptr<TransferFunctionPreset> nearestPreset;
    double nearestDistance = INFINITY;
    for (const auto& preset : sorted) {
        const double distanceX = std::abs(preset->Location - position.x);
        const double distanceY = std::abs(preset->Alpha - position.y);
        const bool isWithinReach = distanceX <= ReachInPixels / plotSize.x && distanceY <= ReachInPixels / plotSize.y;
        if (isWithinReach && distanceX < nearestDistance) {
            nearestPreset = preset;
            nearestDistance = distanceX;
        }
    }
    return nearestPreset;
}

}
