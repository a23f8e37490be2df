#include "tools/presentation/PresentationSetting.h"

#include "template/DataSynk.h"
#include "volume/RendererState.h"

#include <algorithm>
#include <ranges>

namespace osmara {

// Returns a text that is equal for the same images, however they were imported.
static String DigestOf(const BasicVolumeTexture& volume)
{
    return volume.scanIdentity->hash + (volume.isDerived ? "\n" + volume.name : String());
}

// Stores how each volume is shown, but not the volume itself, which the preset must not keep in memory. ApplyToVolumes
// finds it again by its digest.
void PresentationSetting::CaptureVolumes(const VolumeTexture& volumes)
{
    for (const auto& volume : volumes.GetTextures()) {
        const VolumeSetState::TextureState display{.texture = nullptr,
                                                   .hidden = volume->hidden,
                                                   .values = volume->GetShownValues(),
                                                   .isSelected = volume == volumes.GetSelectedTexture()};
        capturedVolumes.push_back({DigestOf(*volume), volume->scanIdentity, display});
    }
}

// Returns the current view as a preset, for Apply to restore.
PresentationSetting PresentationSetting::Capture(const DataSynk& scene)
{
    PresentationSetting preset;
    preset.bodyArea = scene.GetBodyAreaNumber();
    if (const auto mainView = CameraMap.Find("MainView"))
        preset.camera = *mainView;
    preset.drawSettings = *DrawSettings();
    preset.visibility = ElementManager::GetVisibilityList();
    if (const auto area = scene.GetBodyArea()) {
        const TemplatePlacement placement = area->placement.Get();
        preset.clickInTemplate = area->GetCurrentMatrices().ToTemplate(area->GetClickPosition());
        preset.mainPlane = placement.viewOrientation;
        preset.viewRotate = placement.viewRotate;   // for a comparison: Apply doesn't restore this
        preset.castsRays = VolumeRenderFlag;
    }
    preset.clip = RendererClip.Get();
    if (const auto volumes = scene.GetVolumeTexture())
        preset.CaptureVolumes(*volumes);
    return preset;
}

void PresentationSetting::ShowAxialSlice(const BodyArea& area, int sliceNumber)
{
    clickInTemplate = area.GetCurrentMatrices().ToTemplate(area.ClickPositionOnSlice(sliceNumber));
    mainPlane = AxialPlane;
}

static bool IsOpen(const PresentationSetting::CapturedVolume& captured, const VolumeTexture::Volumes& openVolumes)
{
    return std::ranges::any_of(openVolumes, [&](const auto& volume) { return DigestOf(*volume) == captured.digest; });
}

// Whether the open volume shows the patient of the captured one. All volumes that the preset contains count as the same
// patient's, even if their patient IDs differ, as they do between hospitals. If the captured volume was hidden, only
// the volume itself counts.
static bool ShowsPatientOf(const BasicVolumeTexture& volume, const PresentationSetting::CapturedVolume& captured)
{
    const bool isSameVolume = DigestOf(volume) == captured.digest;
    const bool wasVisible = !captured.display.hidden;
    return isSameVolume || (wasVisible && volume.scanIdentity->IsOfSamePatient(*captured.scanIdentity));
}

// Returns true if all scans that the preset showed are closed, but another scan of the same patient is open.
bool PresentationSetting::AreOnlyOtherScansOpen(const DataSynk& scene) const
{
    const auto set = scene.GetVolumeTexture();
    const auto openVolumes = set ? set->GetTextures() : VolumeTexture::Volumes();
    const auto wasShown = [](const CapturedVolume& captured) { return !captured.display.hidden; };
    auto shownVolumes = capturedVolumes | std::views::filter(wasShown);
    const auto isOpen = [&](const CapturedVolume& captured) { return IsOpen(captured, openVolumes); };
    if (shownVolumes.empty() || std::ranges::any_of(shownVolumes, isOpen))
        return false;

    // Compares with all captured volumes, because one that was hidden then is another scan of the patient, too.
    const auto isOtherScanOfPatient = [&](const auto& volume) {
        const auto hasSamePatient = [&](const CapturedVolume& captured) { return ShowsPatientOf(*volume, captured); };
        return !scene.IsTemplateImage(*volume) && std::ranges::any_of(capturedVolumes, hasSamePatient);
    };
    return std::ranges::any_of(openVolumes, isOtherScanOfPatient);
}

// Changes the scene to what it was when the preset was captured. Does nothing in another body area, which has other
// coordinates and structures.
void PresentationSetting::Apply(const DataSynk& scene) const
{
    if (bodyArea != scene.GetBodyAreaNumber())
        return;

    constexpr bool notify = true;
    ElementManager::ClearSelection(notify);   // selected structures are drawn even if the preset hides them
    VisibilityList::Apply(visibility);
    if (const auto area = scene.GetBodyArea()) {
        area->placement.Change([this](TemplatePlacement& placement) { placement.viewOrientation = mainPlane; });
        const glm::dvec3 middleOfTemplate = area->GetExtentMm() / 2.0;   // if the preset has no clicked point
        area->ApplyPresentationSetting(drawSettings, camera, clickInTemplate.value_or(middleOfTemplate));
        VolumeRenderFlag = castsRays;
    }
    if (const auto volumes = scene.GetVolumeTexture())
        ApplyToVolumes(*volumes);   // also restores the clip plane
}

// Restores how the volumes were shown. Finds each captured volume by its digest, because the images may have been
// imported again since then. If several volumes have the same digest, each of them is used only once.
void PresentationSetting::ApplyToVolumes(VolumeTexture& volumes) const
{
    VolumeSetState state{.clip = clip, .entries = {}};
    VolumeTexture::Volumes unassigned = volumes.GetTextures();
    for (const CapturedVolume& captured : capturedVolumes) {
        VolumeSetState::TextureState& entry = state.entries.emplace_back(captured.display);
        const auto hasSameDigest = [&](const auto& volume) { return DigestOf(*volume) == captured.digest; };
        const auto found = std::ranges::find_if(unassigned, hasSameDigest);
        if (found != unassigned.end()) {
            entry.texture = *found;
            unassigned.erase(found);
        }
    }
    volumes.RestoreState(state);   // ignores the entries that are still without a volume
}

}
