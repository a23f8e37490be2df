#include "gl/mesh/BoxCorners.h"

#include <vtkBoundingBox.h>

namespace osmara {
namespace {

// The corners of the box between two opposite corners. Their order is fixed, because other files refer to the corners
// by their indices, such as MakeBoxFrame.
BoxCorners MakeCorners(const glm::dvec3& low, const glm::dvec3& high)
{
    return {glm::dvec4(low.x, low.y, low.z, 1),   glm::dvec4(low.x, low.y, high.z, 1),
            glm::dvec4(low.x, high.y, low.z, 1),  glm::dvec4(high.x, low.y, low.z, 1),
            glm::dvec4(low.x, high.y, high.z, 1), glm::dvec4(high.x, low.y, high.z, 1),
            glm::dvec4(high.x, high.y, low.z, 1), glm::dvec4(high.x, high.y, high.z, 1)};
}

}

BoxCorners BoundingBoxCorners(const vtkBoundingBox& box)
{
    const double* const low = box.GetMinPoint();
    const double* const high = box.GetMaxPoint();
    return MakeCorners({low[0], low[1], low[2]}, {high[0], high[1], high[2]});
}

// Returns the corners of the box from the origin to `extent`, transformed by the matrix.
BoxCorners TransformBoxCorners(const glm::dvec3& extent, const glm::dmat4& matrix)
{
    BoxCorners corners = MakeCorners(glm::dvec3(0), extent);
    for (glm::dvec4& corner : corners)
        corner = matrix * corner;
    return corners;
}

// Transforms the box from the origin to `extent`, and returns the smallest upright box around it.
vtkBoundingBox TransformBoundingBox(const glm::dvec3& extent, const glm::dmat4& matrix)
{
    vtkBoundingBox box;
    for (const glm::dvec4& corner : TransformBoxCorners(extent, matrix))
        box.AddPoint(corner.x, corner.y, corner.z);
    return box;
}

}
