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

// The longest value that DICOM allows in this attribute. A longer one would be written with an unknown type, and other
// programs could not read the contour.
inline constexpr size_t LongestContourText = 65534;

// Writes the points with five decimals. If the text is too long, the points that change the shape least are dropped,
// but never the ends of an open line. The ends of a connection to a hole (see LoopJoiner.h) are dropped last. Returns
// no points if a coordinate is too large to be written.
ContourText FormatContour(const std::vector<glm::dvec3>& pointsMm, bool isClosed);

}
