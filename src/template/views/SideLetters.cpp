#include "template/views/SideLetters.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vector_relational.hpp>

namespace osmara {

// Each letter marks a point beside the body, to which the caller applies the same transform as to the picture. So it is
// right however the picture is rotated or mirrored.
std::vector<SideLetter> PlaceSideLetters(const TemplateMatrices& matrices, const glm::dvec3& extentMm)
{
    const double x = extentMm.x / 2 + LabelDistanceMm, y = extentMm.y / 2 + LabelDistanceMm;
    const struct {
        const char* letter;
        glm::dvec3 fromMiddle;   // of the scans, in scene space, where the patient's left has the larger x
    } sides[] = {{"R", {-x, 0, 0}}, {"L", {x, 0, 0}}, {"A", {0, -y, 0}}, {"P", {0, y, 0}}};

    const glm::dmat3 rotation(matrices.viewMatrix);   // no translation: the letters surround the middle of the views
    std::vector<SideLetter> letters;
    for (const auto& side : sides) {
        const glm::dvec3 pointInView = rotation * side.fromMiddle;
        const glm::dvec2 onSlice(matrices.flatPlane.ScreenFromView() * glm::dvec4(pointInView, 1));
        // A side that is more than 60 degrees out of the slice's plane faces the viewer, or faces away.
        const bool isBesidePicture = glm::length(onSlice) > glm::length(pointInView) / 2;
        if (isBesidePicture)
            letters.push_back({side.letter, pointInView});
    }
    return letters;
}

// Texts only move down, and are compared with the earlier ones in their order. So several texts for the same place form
// a column, in the order of the calls.
glm::dvec2 TextLayout::AddText(const glm::dvec2& wantedMiddle, const glm::dvec2& size)
{
    glm::dvec2 middle = wantedMiddle;
    for (const Text& earlier : texts) {
        const glm::dvec2 leastDistance = (size + earlier.size) / 2.0;
        const bool overlaps = glm::all(glm::lessThan(glm::abs(middle - earlier.middle), leastDistance));
        if (overlaps)
            middle.y = earlier.middle.y + leastDistance.y;   // directly below it
    }
    texts.push_back({middle, size});
    return middle;
}

}
