#pragma once

#include <glm/vec3.hpp>

#include <string>
#include <vector>

namespace osmara {

// The value of a Contour Data attribute.
struct ContourText {
    std::string text;
    size_t pointCount = 0;
};

// Beyond this length the attribute would lose its kind in the file, and other programs the contour.
inline constexpr size_t LongestContourText = 65534;

// With five decimals. Where that is too long, the points go that change the shape least; never the ends of an open
// line, and those of a way to a hole last. No points when one of them is too far out to be written.
ContourText FormatContour(const std::vector<glm::dvec3>& pointsMm, bool isClosed);

}
