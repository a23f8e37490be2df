#pragma once

#include "gl/textures/TransferFunction.h"

#include <glm/vec2.hpp>

namespace osmara {

// What the pointer takes hold of in the histogram. Places are those of the plot: values from 0 at the left to 1,
// opacity from 0 at the bottom to 1. Sizes are in pixels.

enum class ValueLine { None, Lower, Upper, Threshold };

struct ValueLines {
    float lower, upper, threshold;
    bool hasWindow;   // else only the threshold can be taken
};

// The nearest within reach; of equally near ones the threshold, then the lower bound. A line beyond the plot is at its
// edge.
ValueLine HitTestWindow(const ValueLines& lines, double x, int plotWidth);

// Of those within reach the nearest along the values; empty when there is none.
std::shared_ptr<TransferFunctionPreset> FindPresetAt(const UseTransferFunction::Presets& sorted,
                                                     const glm::dvec2& place, const glm::ivec2& plotSize);

}
