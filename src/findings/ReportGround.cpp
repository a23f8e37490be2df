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

ReportGround::ReportGround(const std::shared_ptr<BodyArea>& area, std::shared_ptr<Element> newTool, Volumes toolScans)
    : area(area), opening(area->GetGeometry()), tool(std::move(newTool))
{
    const glm::dmat4 templateFromScene = TemplateFromScene(*area);
    const auto set = area->sceneVolume.Get();
    const Volumes volumes = set ? set->GetTextures() : Volumes();
    for (const auto& volume : volumes)
        if (volume == set->FindScan(*volume->mark))
            scans.push_back({volume->mark, templateFromScene * SceneFromVolume(*area, *volume)});
    if (tool) {
        const auto volume = FindVolumeOf(*area, *tool);
        if (volume)
            toolScans.push_back(volume);
        toolVolume = volume;
        templateFromTool = templateFromScene * SceneFromStructure(*area, *tool);
    }
    if (toolScans.empty() && set)
        toolScans = set->GetShownTextures();
    if (std::ranges::any_of(toolScans, [](const auto& volume) { return !UnalignedNotice(volume).empty(); }))
        for (const auto& volume : toolScans)
            doubtful.push_back(volume->mark);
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
    if (!std::ranges::all_of(scans, lies))
        return false;
    return !tool || (IsSame(toolMesh, tool->GetReferenceObject()) && IsSame(toolVolume, FindVolumeOf(*area, *tool)) &&
                     IsSamePlace(templateFromTool, templateFromScene * SceneFromStructure(*area, *tool)));
}

String ReportGround::GetWarning() const
{
    const auto set = area->sceneVolume.Get();
    if (!set)
        return {};
    Volumes meant{nullptr};   // those in sight
    if (set->cine.playing)    // one after the other, and the warning must not come and go with each
        meant = set->GetTextures();
    for (const auto& mark : doubtful)
        meant.push_back(set->FindScan(*mark));
    for (const auto& volume : meant)
        if (String notice = UnalignedNotice(volume); !notice.empty())
            return notice;
    return {};
}

}
