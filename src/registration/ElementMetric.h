#pragma once

#include "volume/Histogram.h"

#include <memory>
#include <optional>

namespace osmara {

class BasicVolumeTexture;
class Element;

// How well a structure lies on the edges of a scan. Both need a current context.
namespace ElementMetric {

// The scan as edges. Nothing of it is in the scene yet.
struct GoalField {
    std::shared_ptr<BasicVolumeTexture> edges, equalised, flow;
};
// None when there is no room for it, for a volume that is no grey scan, and when the program ends meanwhile.
std::optional<GoalField> MakeGoalField(const std::shared_ptr<BasicVolumeTexture>& scan);

// Counts the values of the goal's first channel at the points of the structure, bent by the grid and placed as in the
// open body area. What lies outside the goal counts as 0. False when a piece is missing. The flags are the histograms'.
bool CalculateSimilarity(const std::shared_ptr<Element>& structure, const std::shared_ptr<BasicVolumeTexture>& grid,
                         const std::shared_ptr<BasicVolumeTexture>& goal, Histogram::Bins& bins, unsigned binCount,
                         int flags);

}

}
