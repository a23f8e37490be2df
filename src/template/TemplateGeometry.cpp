#include "template/TemplateGeometry.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {

TemplateGeometry::TemplateGeometry(int number, const BodyAreaRecord& record)
    : bodyAreaNumber(number), extentMm(record.extentMm), sliceThicknessMm(record.sliceThicknessMm),
      firstSlice(record.firstSlice), lastSlice(record.lastSlice), existingSlices(record.existingSlices)
{
    voxelSizeMm = {extentMm.x / gridSize.x, extentMm.y / gridSize.y, sliceThicknessMm};
    gridSize.z = static_cast<unsigned>(std::max(SliceIndexAt(extentMm.z / 2), 1));
}

double TemplateGeometry::DiagonalMm() const
{
    return glm::length(extentMm);
}
double TemplateGeometry::LargestVoxelMm() const
{
    return std::max({voxelSizeMm.x, voxelSizeMm.y, voxelSizeMm.z});
}

int TemplateGeometry::SliceIndexAt(double depthMm, int axis) const
{
    // Without this margin, rounding errors could turn the depth of a slice into the index of the slice before it.
    constexpr double rounding = 1e-6;
    const double index = (extentMm[axis] / 2 + depthMm) / voxelSizeMm[axis] + rounding;
    return static_cast<int>(std::clamp(std::floor(index), -1e9, 1e9));
}

std::optional<int> TemplateGeometry::ExistingSliceBelow(int number) const
{
    const auto next = existingSlices.lower_bound(number);
    return next == existingSlices.begin() ? std::nullopt : std::optional(*std::prev(next));
}

std::optional<int> TemplateGeometry::ExistingSliceAbove(int number) const
{
    const auto next = existingSlices.upper_bound(number);
    return next == existingSlices.end() ? std::nullopt : std::optional(*next);
}

}
