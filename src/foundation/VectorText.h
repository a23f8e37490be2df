#pragma once

#include "foundation/String.h"

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

namespace osmara {

// Replaces "%x", "%y", "%z" and "%w" in the pattern by the components of the vector.
template <glm::length_t size, class Number, glm::qualifier precision>
String VectorToText(String pattern, const glm::vec<size, Number, precision>& vector)
{
    static constexpr const char* placeholders[] = {"%x", "%y", "%z", "%w"};
    for (glm::length_t i = 0; i < size; ++i)
        pattern = pattern.ReplaceAll(placeholders[i], String(vector[i]));
    return pattern;
}

template <class Number>
requires std::is_arithmetic_v<Number> String VectorToText(const String& pattern, Number number)
{
    return pattern.ReplaceAll("%x", String(number));
}

inline String FormatDVec3(const glm::dvec3& vector, const String& pattern)
{
    return VectorToText(pattern, vector);
}

// Returns all sixteen numbers in brackets, column by column. With `newLines`, each column has a line of its own.
inline String FormatDMat4(const glm::dmat4& matrix, const char* separator, bool newLines)
{
    String text = "[";
    for (int column = 0; column < 4; ++column) {
        if (column > 0)
            text += String(separator) + (newLines ? "\n" : "");
        for (int row = 0; row < 4; ++row)
            text += (row > 0 ? separator : "") + String(matrix[column][row]);
    }
    return text + "]";
}

}
