#pragma once

#include "gl/mesh/MeshSlicer.h"

#include <glm/vec3.hpp>

namespace osmara {

// What the loops of one plane enclose above the line, where x * line.x + y * line.y + line.z > 0. All count as closed.
SliceLoops KeepAbove(const SliceLoops& loops, const glm::dvec3& line);

}
