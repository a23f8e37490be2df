// What is shown has to be in sight: another scanner may have had the patient half a metre away.

#include "template/BodyArea.h"

#include "gl/mesh/BoxCorners.h"
#include "template/StructurePlace.h"
#include "volume/VolumeTexture.h"

#include <glm/common.hpp>
#include <glm/vector_relational.hpp>

#include <algorithm>

namespace osmara {

static glm::dvec4 NearestTo(const glm::dvec4& point, const glm::dmat4& viewFromBox, const BasicVolumeTexture& volume)
{
    const glm::dvec3 inBox(glm::inverse(viewFromBox) * point);
    return viewFromBox * glm::dvec4(glm::clamp(inBox, glm::dvec3(0), volume.GetExtentMm()), 1);
}

void BodyArea::BringIntoSight(const std::vector<std::shared_ptr<BasicVolumeTexture>>& volumes)
{
    const TemplateMatrices matrices = GetCurrentMatrices();
    const auto nearestTo = [&](const glm::dvec4& point, const BasicVolumeTexture& volume) {
        return NearestTo(point, matrices.viewMatrix * SceneFromVolume(*this, volume), volume);
    };
    const auto middleOf = [&](const BasicVolumeTexture& volume) {
        const glm::dvec3 voxelMm(volume.spacingMm);
        return matrices.viewMatrix * SceneFromVolume(*this, volume) *
               glm::dvec4((glm::dvec3(volume.dimensions / 2) + 0.5) * voxelMm, 1);
    };
    // A preset's own, when the views are on the way to one.
    glm::dvec4 point = transitionActive ? matrices.ViewFromTemplate() * glm::dvec4(transition.Get().clickInTemplate, 1)
                                        : GetClickPosition();
    // Its middle is in the pictures, or it reaches close to theirs: who has gone a little past its end stays there.
    const auto isSeenAt = [&](const glm::dvec4& place, const BasicVolumeTexture& volume) {
        const auto isWithin = [&](double share, const glm::dvec4& other) {
            return glm::all(glm::lessThan(glm::abs(glm::dvec3(other - place)), share * GetExtentMm()));
        };
        return isWithin(0.5, middleOf(volume)) || isWithin(0.125, nearestTo(place, volume));
    };
    const glm::dvec4 onSlice(matrices.flatPlane.PointAt({0, 0}, point), 1);   // which may lie far from the middle
    const auto isInSight = [&](const auto& volume) {
        return isSeenAt({0, 0, 0, 1}, *volume) && isSeenAt(onSlice, *volume);
    };
    if (volumes.empty() || std::ranges::any_of(volumes, isInSight))
        return;

    if (std::ranges::none_of(
            volumes, [&](const auto& volume) { return glm::distance(nearestTo(point, *volume), point) < 1e-3; }))
        point = middleOf(*volumes.front());
    transition.Change([&](Transition& target) { target.clickInTemplate = matrices.ToTemplate(point); });
    placement.Change([&](TemplatePlacement& place) {
        place.clickPosition = point;
        place.BringClickToOrigin();
    });
}

// The template's middle, also where the views look at a part of the scan that lies beside that. But of a scan that lies
// wholly elsewhere nothing would be seen from there.
glm::dvec3 BodyArea::FindOrbitCentre(const TemplateMatrices& matrices) const
{
    const auto set = sceneVolume.Get();
    const auto shown = set ? set->GetShownTextures() : VolumeTexture::Volumes();
    const auto viewFromBox = [&](const auto& volume) { return matrices.viewMatrix * SceneFromVolume(*this, *volume); };
    const auto seen = std::ranges::min_element(shown, {}, [&](const auto& volume) {
        return glm::length(glm::dvec3(NearestTo({0, 0, 0, 1}, viewFromBox(volume), *volume)));
    });
    if (seen == shown.end())
        return matrices.templateCentre;
    const glm::dvec3 extent = (*seen)->GetExtentMm();
    const vtkBoundingBox box(0, extent.x, 0, extent.y, 0, extent.z);
    const glm::dmat4 boxFromTemplate = glm::inverse(viewFromBox(*seen)) * matrices.ViewFromTemplate();
    return box.Intersects(TransformBoundingBox(GetExtentMm(), boxFromTemplate)) ? glm::dvec3(matrices.templateCentre)
                                                                                : glm::dvec3(0);
}

}
