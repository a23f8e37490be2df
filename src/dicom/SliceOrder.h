#pragma once

#include "dicom/ImageGeometry.h"

#include <vector>

namespace osmara {

// What decides an image's place among the others of its series. Images without a usable location come last.
struct SliceKey {
    SliceKey(const ImageGeometry& geometry, uint64_t arrival);
    bool operator<(const SliceKey& other) const;

    float locationMm;
    int32_t acquisitionNumber, instanceNumber;
    uint64_t arrival;
};

// The grid of a volume, and which image fills which slice.
struct SliceGrid {
    std::array<uint64_t, 3> size{};
    std::array<double, 3> originMm{};
    std::array<double, 3> spacingMm{};
    std::array<double, 9> direction{};   // as in ImageGeometry
    std::vector<size_t> slices;          // index of the image for each slice, from the first slice on
};

// Stacks the images that share the most frequent direction; the others (scouts) are left out. Images must come in
// slice order. There are no slices when no image has a place.
SliceGrid StackSlices(const std::vector<ImageGeometry>& images);

}
