#pragma once

#include "testing/Trial.h"

#include <glm/common.hpp>
#include <glm/vec3.hpp>

#include <cstdio>

namespace osmara {

inline FILE* const Answers = AnswerStream();   // must be initialised before anything is logged

inline void PrintPoint(const glm::dvec3& point)
{
    const glm::dvec3 shown = ToThousandths(point);
    std::fprintf(Answers, "at %.3f %.3f %.3f\n", shown.x, shown.y, shown.z);
    std::fflush(Answers);
}

}
