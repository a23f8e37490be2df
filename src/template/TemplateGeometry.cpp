#include "template/TemplateGeometry.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {

// How many whole slices of this thickness fit into this length, or the index of the slice at that distance from the
// first one's edge.
static int CountSlices(double lengthMm, double thicknessMm)
{
    // Without this margin, rounding errors could turn the depth of a slice into the index of the slice before it.
    constexpr double margin = 1e-6;
    constexpr double largestIndex = 1e9;   // keeps the conversion to int valid
    return static_cast<int>(std::clamp(std::floor(lengthMm / thicknessMm + margin), -largestIndex, largestIndex));
}

TemplateGeometry::TemplateGeometry(int number, const BodyAreaRecord& record)
    : bodyAreaNumber(number), extentMm(record.extentMm), sliceThicknessMm(record.sliceThicknessMm),
      firstSlice(record.firstSlice), lastSlice(record.lastSlice), existingSlices(record.existingSlices)
{
    constexpr unsigned imageSize = 512;   // all template images have 512 x 512 pixels
    gridSize = {imageSize, imageSize, std::max(CountSlices(extentMm.z, sliceThicknessMm), 1)};
    voxelSizeMm = {extentMm.x / imageSize, extentMm.y / imageSize, sliceThicknessMm};
}

double TemplateGeometry::DiagonalMm() const
{
    return glm::length(extentMm);
}
double TemplateGeometry::LargestVoxelMm() const
{
    return std::max({voxelSizeMm.x, voxelSizeMm.y, voxelSizeMm.z});
}

// `depthMm` is the distance from the middle of the template.
int TemplateGeometry::SliceIndexAt(double depthMm, int axis) const
{
    return CountSlices(extentMm[axis] / 2 + depthMm, voxelSizeMm[axis]);
}

std::optional<int> TemplateGeometry::ExistingSliceBelow(int number) const
{
    const auto sliceOrNext = existingSlices.lower_bound(number);
    return sliceOrNext == existingSlices.begin() ? std::nullopt : std::optional(*std::prev(sliceOrNext));
}

std::optional<int> TemplateGeometry::ExistingSliceAbove(int number) const
{
    const auto next = existingSlices.upper_bound(number);
    return next == existingSlices.end() ? std::nullopt : std::optional(*next);
}

}
