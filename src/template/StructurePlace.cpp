#include "template/StructurePlace.h"

#include "structures/ElementGroup.h"
#include "template/BodyArea.h"
#include "volume/VolumeTexture.h"

#include <cmath>

namespace osmara {

std::shared_ptr<BasicVolumeTexture> FindVolumeOf(const BodyArea& area, const Element& structure)
{
    if (const auto set = area.sceneVolume.Get())
        for (const auto& volume : set->GetTextures())
            if (volume->toolGroup->GetElementById(structure.id))
                return volume;
    return nullptr;
}

glm::dmat4 SceneFromVolume(const BodyArea& area, const BasicVolumeTexture& volume)
{
    const auto set = area.sceneVolume.Get();
    return glm::inverse(volume.GetModelMatrix() * (set ? set->GetCurrentModelMatrix() : glm::dmat4(1)));
}

glm::dmat4 SceneFromStructure(const BodyArea& area, const Element& structure)
{
    if (const auto volume = FindVolumeOf(area, structure))
        return SceneFromVolume(area, *volume);
    if (const auto set = area.sceneVolume.Get(); set && set->toolGroup->GetElementById(structure.id))
        return glm::inverse(set->GetCurrentModelMatrix());

    TemplatePlacement place = area.placement.Get();
    place.LimitScales();
    return place.PlacementMatrix(area.GetExtentMm());
}

double VolumeInScene(const BodyArea& area, const Element& structure)
{
    if (FindVolumeOf(area, structure))   // nothing stretches a scan
        return structure.GetVolume();
    return structure.GetVolume() * std::abs(glm::determinant(glm::dmat3(SceneFromStructure(area, structure))));
}

}
