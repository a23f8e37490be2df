#pragma once

#include "template/TemplatePlacement.h"

#include <array>

namespace osmara {

inline constexpr double LabelDistanceMm = 17;   // from the edge of the template

// The patient's sides around the 2D view: right, left, front (anterior) and back (posterior).
struct SideLetter {
    const char* letter;
    glm::dvec2 pixel;   // without the view's offset, y downwards
};
std::array<SideLetter, 4> PlaceSideLetters(const TemplateMatrices& matrices, const glm::dvec3& extentMm);

}
