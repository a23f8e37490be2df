#include "template/views/ViewPlane.h"

#include <glm/common.hpp>
#include <glm/gtc/matrix_transform.hpp>
#include <glm/vector_relational.hpp>

namespace osmara {

// Shows the patient's head, where z is larger, at the top of the screen. In axial slices, z isn't vertical.
ViewPlane ViewPlane::Upright(const glm::dmat4& orientation)
{
    ViewPlane plane{orientation};
    const bool isHeadDown = plane.VerticalAxis().z > 0.5;
    plane.flipVertical = isHeadDown;
    plane.negateNormal = glm::determinant(plane.ScreenFromView()) < 0;
    return plane;
}

int ViewPlane::DepthAxis() const
{
    const glm::dvec3 depth = glm::abs(Depth());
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
    const glm::dvec3 point = ToView(fromMiddleMm) + glm::dot(onSlice, Depth()) * Depth();
    return glm::any(glm::isnan(point)) ? glm::dvec3(0) : point;
}

}
