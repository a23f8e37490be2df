#include "browser/Scene.h"

#include "gui/forms/MessageBoxForm.h"
#include "template/DataSynk.h"
#include "volume/VolumeTexture.h"

namespace osmara {

std::shared_ptr<VolumeTexture> OpenSceneVolumes()
{
    // There is an empty set before the first body area is opened: what joined it would be seen by nobody.
    const auto scene = DataSynkInstance.Get();
    return scene && scene->GetBodyAreaNumber() > 0 ? scene->GetVolumeTexture() : nullptr;
}

std::shared_ptr<VolumeTexture> RequireSceneVolumes()
{
    auto volumes = OpenSceneVolumes();
    if (!volumes)
        ShowMessageBox("Error", "Please select a body area of interest before trying to import a volume.");
    return volumes;
}

void AddSceneVolume(const std::shared_ptr<BasicVolumeTexture>& scan)
{
    const auto volumes = OpenSceneVolumes();
    if (!volumes)
        return;
    if (const auto scene = DataSynkInstance.Get())
        scene->PrepareFor(*scan);
    volumes->AddTexture(scan, false);
}

void ClearSceneVolumes()
{
    const auto volumes = OpenSceneVolumes();
    if (!volumes)
        return;
    volumes->ClearTextures();
    if (const auto scene = DataSynkInstance.Get())
        scene->RefreshVolumes();
}

}
