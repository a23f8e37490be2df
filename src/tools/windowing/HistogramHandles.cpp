#include "tools/windowing/HistogramHandles.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace osmara {

static constexpr double ReachInPixels = 6;

// `x` is 0 at the left edge of the plot, and 1 at its right edge. If several lines are at the same position, the first
// one in the order threshold, lower, upper is returned.
ValueLine HitTestWindow(const ValueLines& lines, double x, int plotWidth)
{
    std::vector<std::pair<ValueLine, float>> candidates{{ValueLine::Threshold, lines.threshold}};
    if (lines.hasValueWindow) {
        candidates.emplace_back(ValueLine::Lower, lines.lower);
        candidates.emplace_back(ValueLine::Upper, lines.upper);
    }

    ValueLine nearestLine = ValueLine::None;
    double nearestDistance = INFINITY;
    const double reach = ReachInPixels / plotWidth;
    for (const auto& [line, value] : candidates) {
        const float valueInPlot = std::clamp(value, 0.0f, 1.0f);   // lines outside the plot can be dragged at its edge
        const double distance = std::abs(valueInPlot - x);
        if (distance <= reach && distance < nearestDistance) {
            nearestLine = line;
            nearestDistance = distance;
        }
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
