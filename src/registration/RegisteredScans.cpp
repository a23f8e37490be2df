#include "registration/RegisteredScans.h"

#include "template/OpenScene.h"
#include "template/alignment/SceneRegistration.h"
#include "volume/VolumeTexture.h"

#include <algorithm>
#include <utility>

namespace osmara {

// Shows the values within the scan's value window in this colour. The scan on top is paler and partly transparent, so
// that places that are bright in both scans look grey.
static void ShowInColour(BasicVolumeTexture& scan, const Color& colour, bool isOnTop)
{
    const float lower = scan.GetLower(), upper = scan.GetUpper();
    const int minChannel = isOnTop ? 160 : 0;
    const Color brightColour(std::max<int>(colour.r, minChannel), std::max<int>(colour.g, minChannel),
                             std::max<int>(colour.b, minChannel));
    constexpr float darkOpacity = 0.25f;
    const float brightOpacity = isOnTop ? 0.75f : 1;

    // The colour table interpolates between these points. Without the first one, values below the window would be
    // transparent.
    UseTransferFunction colourMap;
    colourMap.SetPresets({std::make_shared<TransferFunctionPreset>(std::min(lower, 0.0f), darkOpacity, colour),
                          std::make_shared<TransferFunctionPreset>(lower, darkOpacity, colour),
                          std::make_shared<TransferFunctionPreset>(upper, brightOpacity, brightColour)});
    colourMap.UpdateTexture();
    scan.SetTransferTexture(colourMap.TransferTexture());
}

static void RestoreOwnColours(BasicVolumeTexture& volume)
{
    volume.UpdateTransferFunction();
}

RegisteredScans::RegisteredScans(std::shared_ptr<BasicVolumeTexture> scan) : movedScan(std::move(scan))
{
    const auto volumes = movedScan->GetParent()->GetTextures();
    for (const auto& volume : volumes)
        if (!volume->hidden)
            visibleBefore.push_back(volume);
    ShowOnlyThese(volumes);
}

// While the registration lasts, only the two scans are visible. A volume that differs from this was shown or hidden by
// the user, and stays so. All others become visible or hidden as they were before.
RegisteredScans::~RegisteredScans()
{
    RestoreOwnColours(*movedScan);   // even if it was removed from the set
    const auto set = movedScan->GetParent();
    const auto volumes = set ? set->GetTextures() : VolumeTexture::Volumes();
    const auto referenceScan = FindReferenceScan();
    VolumeTexture::Volumes visibleVolumes;
    for (const auto& volume : volumes) {
        RestoreOwnColours(*volume);
        const bool isVisible = !volume->hidden, isRegistered = volume == movedScan || volume == referenceScan;
        const bool hasUserChangedIt = isVisible != isRegistered;
        const bool becomesVisible = hasUserChangedIt ? isVisible : WasVisibleBefore(volume);
        if (becomesVisible)
            visibleVolumes.push_back(volume);
    }
    if (visibleVolumes.empty())   // then all stay as they are, so that the user still sees something
        return;
    for (const auto& volume : volumes)
        volume->hidden = std::ranges::find(visibleVolumes, volume) == visibleVolumes.end();
}

bool RegisteredScans::WasVisibleBefore(const std::shared_ptr<BasicVolumeTexture>& volume) const
{
    return std::ranges::any_of(visibleBefore, [&](const auto& visible) { return visible.lock() == volume; });
}

std::shared_ptr<BasicVolumeTexture> RegisteredScans::FindReferenceScan() const
{
    const auto scene = DataSynkInstance.Get();
    return scene ? SceneVolumes(*scene).FindReferenceScan(*movedScan) : nullptr;
}

void RegisteredScans::Update(const VolumeTexture::Volumes& volumes)
{
    const bool isSameList = std::ranges::equal(volumes, volumeList, {}, &std::shared_ptr<BasicVolumeTexture>::get);
    if (!isSameList)
        ShowOnlyThese(volumes);   // a new volume, such as a filter's result, has hidden all others
    else if (GetColourTableVersions() != colourTableVersions)
        Colour();   // a change of the value window has restored the grey colours
}

void RegisteredScans::ShowOnlyThese(const VolumeTexture::Volumes& volumes)
{
    volumeList.clear();
    for (const auto& volume : volumes) {
        volumeList.push_back(volume.get());
        RestoreOwnColours(*volume);
        volume->Hide();
    }
    if (const auto referenceScan = FindReferenceScan())
        referenceScan->Show();
    movedScan->Show();
    Colour();
}

// Colours the reference scan yellow, and the moved one blue. Volumes are drawn in the order of `volumeList`, so the
// later one of these two is on top.
void RegisteredScans::Colour()
{
    const auto referenceScan = FindReferenceScan();
    const auto drawingOrder = [&](const auto& scan) { return std::ranges::find(volumeList, scan.get()); };
    const bool isReferenceOnTop = referenceScan && drawingOrder(referenceScan) > drawingOrder(movedScan);
    if (referenceScan)
        ShowInColour(*referenceScan, Color::Yellow, isReferenceOnTop);
    ShowInColour(*movedScan, Color::Blue, !isReferenceOnTop);
    colourTableVersions = GetColourTableVersions();
}

// A version changes whenever something changes the colours of the scan. 0 stands for a missing reference scan.
std::array<unsigned, 2> RegisteredScans::GetColourTableVersions() const
{
    const auto referenceScan = FindReferenceScan();
    return {referenceScan ? referenceScan->GetTableVersion() : 0, movedScan->GetTableVersion()};
}

}
