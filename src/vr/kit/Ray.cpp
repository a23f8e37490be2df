#include "vr/kit/Ray.h"

#include <limits>

namespace osmara {

Corners MakeCorners(const glm::mat4& matrix, const glm::vec2& size, const glm::vec2& centre)
{
    const auto corner = [&](float x, float y) {
        return matrix * glm::vec4(centre + size * glm::vec2(x, y) / 2.0f, 0, 1);
    };
    return {corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)};
}

// Möller and Trumbore's test, for the whole rectangle at once, because rounding could let a ray slip between two
// triangles.
std::optional<glm::vec3> Intersect(const Ray& ray, const Corners& corners)
{
    const glm::vec3 across = corners[1] - corners[0], up = corners[3] - corners[0];
    const glm::vec3 p = glm::cross(ray.direction, up);
    const float determinant = glm::dot(across, p);
    if (std::abs(determinant) < std::numeric_limits<float>::epsilon())
        return {};

    const glm::vec3 fromCorner = ray.origin - glm::vec3(corners[0]), q = glm::cross(fromCorner, across);
    const float u = glm::dot(fromCorner, p) / determinant, v = glm::dot(ray.direction, q) / determinant;
    const float distance = glm::dot(up, q) / determinant;
    if (u >= 0 && u <= 1 && v >= 0 && v <= 1 && distance >= 0)
        return ray.At(distance);
    return {};
}

}
