#pragma once

#include "dicom/pixels/ImageGeometry.h"

#include <optional>
#include <vector>

namespace osmara {

// The even grid of a volume that has each image at its own place: where a tilted gantry moves them sideways, it is
// larger than they are, and where they lie unevenly, its slices are made of the two images beside them.
struct SliceGrid {
    std::array<uint64_t, 3> size{};
    std::array<double, 3> originMm{};
    std::array<double, 3> spacingMm{};
    std::array<double, 9> direction{};   // as in ImageGeometry
    std::vector<size_t> images;          // their indices, from the lowest along the normal on

    // For each image, the column and row at which it begins. Empty where all begin at the first.
    std::vector<std::array<double, 2>> shifts;

    std::vector<double> heightsMm;                   // of each image above the first; empty for an even stack
    std::optional<std::array<double, 2>> gapsMm{};   // the narrowest and the widest, where an image seems to be missing
};

// Of images of one direction and size.
SliceGrid StackSlices(const std::vector<ImageGeometry>& images);

// Moves an image of this size, which lies at the start of its slice of the grid, to its place in that slice.
void ShiftSlice(float* slice, const SliceGrid& grid, size_t k, size_t columns, size_t rows, float background);

// Makes the slices of a grid from its images, where these lie unevenly.
void MakeEven(const SliceGrid& grid, const float* images, float* slices);

}
