#pragma once

#include "template/alignment/TemplatePlacement.h"

#include <vector>

namespace osmara {

inline constexpr double LabelDistanceMm = 17;   // from the edge of the template

// The patient's sides around the 2D view: right, left, front (anterior) and back (posterior). Those towards the eye or
// away from it are left out.
struct SideLetter {
    const char* letter;
    glm::dvec2 pixel;   // without the view's offset, y downwards
};
std::vector<SideLetter> PlaceSideLetters(const TemplateMatrices& matrices, const glm::dmat4& orientation,
                                         const glm::dvec3& extentMm);

// Keeps the view's texts legible: in a turned view a letter may want the place of the slice's number.
class TextPlaces {
public:
    // The text's middle: where it is wanted, or below what stands there already.
    glm::dvec2 Take(glm::dvec2 middle, const glm::dvec2& size);

private:
    struct Place {
        glm::dvec2 middle, size;
    };
    std::vector<Place> taken;
};

}
