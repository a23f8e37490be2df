#include "vr/kit/Ray.h"

#include <limits>

namespace osmara {

// Returns the corners of a rectangle in the x-y plane of `matrix`: bottom left, bottom right, top right, top left.
Corners MakeCorners(const glm::mat4& matrix, const glm::vec2& size, const glm::vec2& centre)
{
    const auto corner = [&](float horizontalSide, float verticalSide) {   // -1 or 1 for each
        return matrix * glm::vec4(centre + size * glm::vec2(horizontalSide, verticalSide) / 2.0f, 0, 1);
    };
    return {corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)};
}

// Returns where the ray meets the rectangle; nullopt if it misses or runs parallel. This is Möller and Trumbore's test
// for triangles, applied to the whole rectangle, because rounding could let a ray slip between two triangles.
std::optional<glm::vec3> Intersect(const Ray& ray, const Corners& corners)
{
    const glm::vec3 bottomEdge = corners[1] - corners[0], leftEdge = corners[3] - corners[0];
    const glm::vec3 p = glm::cross(ray.direction, leftEdge);
    const float determinant = glm::dot(bottomEdge, p);
    const bool isParallel = std::abs(determinant) < std::numeric_limits<float>::epsilon();
    if (isParallel)
        return {};

    const glm::vec3 fromCorner = ray.origin - glm::vec3(corners[0]);
    const glm::vec3 q = glm::cross(fromCorner, bottomEdge);
    const float u = glm::dot(fromCorner, p) / determinant;      // 0 to 1 along the bottom edge
    const float v = glm::dot(ray.direction, q) / determinant;   // 0 to 1 along the left edge
    const float distance = glm::dot(leftEdge, q) / determinant;
    const bool isInside = u >= 0 && u <= 1 && v >= 0 && v <= 1;
    const bool isAhead = distance >= 0;
    if (!isInside || !isAhead)
        return {};
    return ray.At(distance);
}

}
