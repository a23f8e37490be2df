#include "findings/ReportGround.h"

#include "structures/Element.h"
#include "template/MeshState.h"
#include "template/OpenScene.h"
#include "template/StructurePlace.h"
#include "template/UnalignedNotice.h"

#include <algorithm>

namespace osmara {
namespace {

glm::dmat4 TemplateFromScene(const BodyArea& area)
{
    return glm::inverse(area.placement.Get().PlacementMatrix(area.GetExtentMm()));
}

// Turning scans and template together rounds anew.
bool IsSamePlace(const glm::dmat4& a, const glm::dmat4& b)
{
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row)
            if (!(std::abs(a[column][row] - b[column][row]) < 1e-5))
                return false;
    return true;
}

template <class T>
bool IsSame(const std::weak_ptr<T>& former, const std::shared_ptr<T>& now)
{
    return !former.owner_before(now) && !now.owner_before(former);   // also when both are empty, but not when one died
}

}

ReportGround::ReportGround(const std::shared_ptr<BodyArea>& area, std::shared_ptr<Element> newTool)
    : area(area), opening(area->GetGeometry()), warns(!UnalignedNotice().empty()), tool(std::move(newTool))
{
    const glm::dmat4 templateFromScene = TemplateFromScene(*area);
    if (const auto set = area->sceneVolume.Get())
        for (const auto& volume : set->GetTextures())
            if (volume == set->FindScan(*volume->mark))
                scans.push_back({volume->mark, templateFromScene * SceneFromVolume(*area, *volume)});
    if (tool) {
        toolVolume = FindVolumeOf(*area, *tool);
        templateFromTool = templateFromScene * SceneFromStructure(*area, *tool);
    }
    ReadMeshes();
}

void ReportGround::ReadMeshes()
{
    imprints = ImprintCount;
    if (tool)
        toolMesh = tool->GetReferenceObject();
}

bool ReportGround::IsOpen() const
{
    return osmara::IsOpen(opening);
}

bool ReportGround::Holds() const
{
    const auto set = area->sceneVolume.Get();
    if (!IsOpen() || !set || imprints != ImprintCount)
        return false;
    const glm::dmat4 templateFromScene = TemplateFromScene(*area);
    const auto lies = [&](const Scan& scan) {
        const auto volume = set->FindScan(*scan.mark);
        return volume && IsSamePlace(scan.templateFromScan, templateFromScene * SceneFromVolume(*area, *volume));
    };
    if (!std::ranges::all_of(scans, lies) || (!warns && !UnalignedNotice().empty()))
        return false;
    return !tool ||
           (IsSame(toolMesh, tool->GetReferenceObject()) && IsSame(toolVolume, FindVolumeOf(*area, *tool)) &&
            IsSamePlace(templateFromTool, templateFromScene * SceneFromStructure(*area, *tool)));
}

}
