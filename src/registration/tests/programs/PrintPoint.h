#pragma once

#include <glm/common.hpp>
#include <glm/vec3.hpp>

#include <cstdio>

namespace osmara {

inline void PrintPoint(const glm::dvec3& point)
{
    const glm::dvec3 shown = glm::round(point * 1000.0) / 1000.0 + 0.0;   // no "-0.000"
    std::printf("at %.3f %.3f %.3f\n", shown.x, shown.y, shown.z);
}

}
