#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace osmara {

// From the values of one slice to the pixels that show them.

struct ValueRange {
    float lowest = 0, highest = 0;
};

struct SliceValues {
    const float* values;   // row by row
    int width, height;
};

ValueRange FindValueRange(std::span<const float> values);   // of the finite ones; from 0 to 0 without any

// The window of a picture with this range of values after a drag, in pixels: down moves it up, right widens it.
ValueRange DragWindow(const ValueRange& window, const ValueRange& range, double dx, double dy);

// These two let the filters' exceptions through.
std::vector<uint8_t> WindowSlice(const SliceValues& slice, const ValueRange& window);   // from black to white
std::vector<float> ThresholdSlice(const SliceValues& slice, const ValueRange& kept);    // smoothed; 0 outside

}
