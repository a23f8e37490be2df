#include "template/views/ViewPlane.h"

#include <glm/common.hpp>
#include <glm/gtc/matrix_transform.hpp>
#include <glm/vector_relational.hpp>

namespace osmara {

// The plane as all views show it: with the patient's head, where z is larger, at the top of the screen. Axial slices
// are not flipped, because z isn't vertical there.
ViewPlane ViewPlane::Upright(const glm::dmat4& orientation)
{
    ViewPlane plane{orientation};
    const bool isHeadDown = plane.VerticalAxis().z > 0.5;   // 0 or 1 in each of the three planes
    plane.flipVertical = isHeadDown;
    const bool isMirrored = glm::determinant(plane.ScreenFromView()) < 0;   // then the third axis points to the viewer
    plane.negateNormal = isMirrored;
    return plane;
}

// Returns the axis that is closest to the direction from slice to slice: 0 for sagittal, 1 for coronal and 2 for axial
// slices.
int ViewPlane::DepthAxis() const
{
    const glm::dvec3 depth = glm::abs(DepthDirection());
    if (depth.z >= depth.x && depth.z >= depth.y)
        return 2;
    return depth.y >= depth.x ? 1 : 0;
}

glm::dmat4 ViewPlane::ScreenFromView() const
{
    return glm::scale(glm::dmat4(1), {1, flipVertical ? -1 : 1, 1}) * orientation;
}

glm::dvec3 ViewPlane::PointAt(const glm::dvec2& fromMiddleMm, const glm::dvec3& onSlice) const
{
    const glm::dvec3 point = ToView(fromMiddleMm) + glm::dot(onSlice, DepthDirection()) * DepthDirection();
    return glm::any(glm::isnan(point)) ? glm::dvec3(0) : point;
}

}
