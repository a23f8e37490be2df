#include "template/SideLetters.h"

namespace osmara {

// A letter belongs to a place of the body, and takes the same way to the screen as the picture there. However that is
// turned or mirrored, the letter tells the truth.
std::array<SideLetter, 4> PlaceSideLetters(const TemplateMatrices& matrices, const glm::dvec3& extentMm)
{
    const double x = extentMm.x / 2 + LabelDistanceMm, y = extentMm.y / 2 + LabelDistanceMm;
    const glm::dmat4 toScreen = matrices.flatViewMatrix * matrices.flatRotationMatrix;
    const auto place = [&](const char* letter, double fromMiddleX, double fromMiddleY) {
        return SideLetter{letter, glm::dvec2(toScreen * glm::dvec4(fromMiddleX, fromMiddleY, 0, 1))};
    };
    return {place("R", -x, 0), place("L", x, 0), place("A", 0, -y), place("P", 0, y)};
}

}
