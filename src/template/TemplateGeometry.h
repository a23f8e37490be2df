#pragma once

#include "template/picture/BodyAreaRecords.h"

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>
#include <optional>

namespace osmara {

// The box of a body area's template and its slices. Template space runs from 0 to the extent on every axis.
// Slices have a number, which counts from the body area's first slice, and an index, which counts from 0. A depth is
// counted from the middle of the box. Across the body, along another axis than the third, the slices are as thick as
// the pixels of the template's images, and have an index only.
struct TemplateGeometry {
    int bodyAreaNumber = -1;
    glm::uvec3 gridSize{512};
    glm::dvec3 voxelSizeMm{1};
    glm::dvec3 extentMm{1};
    double sliceThicknessMm = 1;
    int firstSlice = 0, lastSlice = 0;
    std::set<int32_t> existingSlices;   // numbers that have a template image

    TemplateGeometry() = default;
    TemplateGeometry(int number, const BodyAreaRecord& record);

    double DiagonalMm() const;
    double LargestVoxelMm() const;

    int SliceIndexAt(double depthMm, int axis = 2) const;
    int SliceNumberAt(double depthMm) const { return SliceIndexAt(depthMm) + firstSlice; }
    double DepthOfSlice(int number) const { return DepthOfIndex(number - firstSlice); }
    double DepthOfIndex(int index) const { return (index + 0.5) * sliceThicknessMm - extentMm.z / 2; }   // its middle
    std::optional<int> ExistingSliceBelow(int number) const;
    std::optional<int> ExistingSliceAbove(int number) const;
};

}
