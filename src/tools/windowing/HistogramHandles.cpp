#include "tools/windowing/HistogramHandles.h"

#include <algorithm>
#include <cmath>

namespace osmara {

static constexpr double reach = 6;   // pixels

ValueLine HitTestWindow(const ValueLines& lines, double x, int plotWidth)
{
    ValueLine found = ValueLine::None;
    double nearest = INFINITY;
    const auto offer = [&](ValueLine line, float place) {
        const double distance = std::abs(std::clamp(place, 0.0f, 1.0f) - x);
        if (distance <= reach / plotWidth && distance < nearest) {
            found = line;
            nearest = distance;
        }
    };
    offer(ValueLine::Threshold, lines.threshold);
    if (lines.hasValueWindow) {
        offer(ValueLine::Lower, lines.lower);
        offer(ValueLine::Upper, lines.upper);
    }
    return found;
}

std::shared_ptr<TransferFunctionPreset> FindPresetAt(const UseTransferFunction::Presets& sorted,
                                                     const glm::dvec2& place, const glm::ivec2& plotSize)
{
    std::shared_ptr<TransferFunctionPreset> found;
    double nearest = INFINITY;
    for (const auto& preset : sorted) {
        const double distance = std::abs(preset->Location - place.x);
        if (distance <= reach / plotSize.x && std::abs(preset->Alpha - place.y) <= reach / plotSize.y &&
            distance < nearest) {
            found = preset;
            nearest = distance;
        }
    }
    return found;
}

}
