#include "tools/presentation/PresentationSetting.h"

#include "template/DataSynk.h"
#include "volume/RendererState.h"

namespace osmara {

PresentationSetting PresentationSetting::Take(const DataSynk& scene)
{
    PresentationSetting preset;
    if (const auto mainView = CameraMap.Find("MainView"))
        preset.camera = *mainView;
    if (const auto settings = DrawSettings())
        preset.drawSettings = *settings;
    preset.visibility = ElementManager::GetVisibilityList();
    if (const auto area = scene.GetBodyArea()) {
        preset.clickPosition = area->GetClickPosition();
        preset.castsRays = VolumeRenderFlag;
    }
    preset.volumeState.clip = RendererClip.Get();
    if (const auto set = scene.GetVolumeTexture()) {
        preset.volumeState.selection = VolumeSelectionIndex;
        for (const auto& scan : set->GetTextures()) {
            preset.volumeState.entries.push_back({nullptr, scan->hidden, scan->band, scan->threshold, scan->GetLower(), scan->GetUpper()});
            preset.scans.push_back(scan);
        }
    }
    return preset;
}

void PresentationSetting::Apply(const DataSynk& scene) const
{
    VisibilityList::Apply(visibility);
    if (const auto area = scene.GetBodyArea()) {
        area->ApplyPresentationSetting(drawSettings, camera, clickPosition);
        VolumeRenderFlag = castsRays;
    }
    if (const auto set = scene.GetVolumeTexture()) {
        VolumeSetState state = volumeState;
        for (size_t i = 0; i < scans.size(); ++i)
            state.entries[i].texture = scans[i].lock();
        set->RestoreState(state);
    }
}

}
