#pragma once

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

#include <array>

class vtkBoundingBox;

namespace osmara {

// The corners as (x, y, z, 1), in the order 000 001 010 100 011 101 110 111. The three digits stand for x, y and z: 0
// is the low end of the axis, 1 the high end.
using BoxCorners = std::array<glm::dvec4, 8>;

BoxCorners BoundingBoxCorners(const vtkBoundingBox& box);
// The box from the origin to the extent, with every corner multiplied by the matrix.
BoxCorners TransformBoxCorners(const glm::dvec3& extent, const glm::dmat4& matrix);
vtkBoundingBox TransformBoundingBox(const glm::dvec3& extent, const glm::dmat4& matrix);

}
