#pragma once

#include "foundation/VectorText.h"

#include <glm/common.hpp>

namespace osmara {

inline bool IsPlace(const glm::dvec4& point)
{
    return std::abs(point.x) + std::abs(point.y) + std::abs(point.z) < 1e9;   // false for what is no number, too
}

// For the user, in whole millimetres cut toward zero, and for the log.
inline String PointCaption(const glm::dvec4& point)
{
    constexpr double steps = 1e6;   // what was computed there and back may end a hair below a whole number
    return VectorToText("(%x, %y, %z)", glm::ivec3(glm::round(point * steps) / steps));
}
inline String DistanceText(double distanceMm)
{
    return String::Format("%.2f mm", float(distanceMm));
}
inline String PointRecord(const glm::dvec4& point)
{
    return VectorToText("%x\\%y\\%z\\%w", point);
}

}
