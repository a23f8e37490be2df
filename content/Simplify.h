#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

namespace osmara::content {

struct Triangles {
    std::vector<glm::dvec3> points;
    std::vector<glm::ivec3> corners;
};

// Takes out points where the surface is flat enough: none moves away from the old surface by more than about the
// tolerance. A closed surface without edges shared by more than two triangles stays one.
void Simplify(Triangles& surface, double tolerance);

}
