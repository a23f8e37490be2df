#pragma once

#include <glm/common.hpp>
#include <glm/vec3.hpp>

#include <unistd.h>

#include <cstdio>
#include <istream>

namespace osmara {

// What the small programs for trying a layer share.

// The standard output, for a program's answers alone: from the first call on, whatever else is printed there, such as
// the log's echo, goes to the error stream.
inline FILE* AnswerStream()
{
    static FILE* const answers = [] {
        FILE* const output = fdopen(dup(STDOUT_FILENO), "w");
        dup2(STDERR_FILENO, STDOUT_FILENO);
        return output;
    }();
    return answers;
}

inline void KeepLogOffOutput()
{
    AnswerStream();
}

// Such as --help: no file or folder of that name is meant, and above all none to be made.
inline bool IsOption(const char* argument)
{
    return argument[0] == '-';
}

inline std::istream& operator>>(std::istream& words, glm::dvec3& point)
{
    return words >> point.x >> point.y >> point.z;
}

// Printed with three decimals, it is never "-0.000".
inline glm::dvec3 ToThousandths(const glm::dvec3& point)
{
    return glm::round(point * 1000.0) / 1000.0 + 0.0;
}

}
