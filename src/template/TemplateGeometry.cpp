#include "template/TemplateGeometry.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {

// All template images are 512 x 512 pixels, the initial value of gridSize. SliceIndexAt needs extentMm and voxelSizeMm,
// so the number of slices comes last.
TemplateGeometry::TemplateGeometry(int number, const BodyAreaRecord& record)
    : bodyAreaNumber(number), extentMm(record.extentMm), sliceThicknessMm(record.sliceThicknessMm),
      firstSlice(record.firstSlice), lastSlice(record.lastSlice), existingSlices(record.existingSlices)
{
    voxelSizeMm = {extentMm.x / gridSize.x, extentMm.y / gridSize.y, sliceThicknessMm};
    const double topMm = extentMm.z / 2;
    const int sliceCount = SliceIndexAt(topMm);   // the index of the first slice above the template
    gridSize.z = static_cast<unsigned>(std::max(sliceCount, 1));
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
    // Without this margin, rounding errors could turn the depth of a slice into the index of the slice before it.
    constexpr double margin = 1e-6;
    const double fromEdgeMm = extentMm[axis] / 2 + depthMm;
    const double index = std::floor(fromEdgeMm / voxelSizeMm[axis] + margin);
    constexpr double largestIndex = 1e9;   // keeps the conversion to int valid
    return static_cast<int>(std::clamp(index, -largestIndex, largestIndex));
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
