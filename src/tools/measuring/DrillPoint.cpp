#include "tools/measuring/DrillPoint.h"

#include "template/BodyArea.h"
#include "template/alignment/StructurePlace.h"
#include "volume/VolumeTexture.h"

#include <algorithm>

namespace osmara {

static VolumeTexture::Volumes VolumesOf(const BodyArea& area)
{
    const auto set = area.sceneVolume.Get();
    return set ? set->GetTextures() : VolumeTexture::Volumes();
}

// Of several that are shown: a scan rather than a dose that lies over it, and then the selected one.
static std::shared_ptr<BasicVolumeTexture> FindShownScan(const BodyArea& area)
{
    const auto set = area.sceneVolume.Get();
    const auto selected = set ? set->GetSelectedTexture() : nullptr;
    VolumeTexture::Volumes shown = VolumesOf(area);
    std::erase_if(shown, [](const auto& volume) { return bool(volume->hidden); });
    const auto rank = [&](const auto& volume) {
        return std::pair(volume->shaderKind != ScanVolume, volume != selected);
    };
    return shown.empty() ? nullptr : std::ranges::min(shown, {}, rank);
}

DrillPoint::DrillPoint(const BodyArea& area, const glm::dvec4& pointInView)
    : opening(area.GetGeometry()), place(area.GetMatrices().ToScene(pointInView))
{
    if (const auto shown = FindShownScan(area)) {
        scan = shown;
        place = glm::inverse(SceneFromVolume(area, *shown)) * glm::dvec4(place, 1);
    }
}

std::optional<glm::dvec3> DrillPoint::InScene(const BodyArea& area) const
{
    if (area.GetGeometry() != opening)
        return {};
    if (!scan)
        return place;
    const auto volume = scan->lock();
    if (!volume || std::ranges::count(VolumesOf(area), volume) == 0)
        return {};
    return SceneFromVolume(area, *volume) * glm::dvec4(place, 1);
}

}
