#pragma once

#include <glm/common.hpp>
#include <glm/vec3.hpp>

#include <unistd.h>

#include <cstdio>

namespace osmara {

// The program's own output. From its start on, the log's echo goes to the error stream.
inline FILE* const Answers = [] {
    FILE* const output = fdopen(dup(STDOUT_FILENO), "w");
    dup2(STDERR_FILENO, STDOUT_FILENO);
    return output;
}();

inline void PrintPoint(const glm::dvec3& point)
{
    const glm::dvec3 shown = glm::round(point * 1000.0) / 1000.0 + 0.0;   // no "-0.000"
    std::fprintf(Answers, "at %.3f %.3f %.3f\n", shown.x, shown.y, shown.z);
    std::fflush(Answers);
}

}
