#include "browser/Scene.h"

#include "gui/forms/MessageBoxForm.h"
#include "template/DataSynk.h"
#include "volume/VolumeTexture.h"

namespace osmara {

namespace {

Mutex sceneLock;   // no clearing begins between the look at a ticket and the joining
std::atomic<uint64_t> clearingCount{0};

int OpenBodyAreaNumber()
{
    const auto scene = DataSynkInstance.Get();
    return scene ? scene->GetBodyAreaNumber() : -1;
}

}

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

void ClearSceneVolumes()
{
    const auto volumes = OpenSceneVolumes();
    if (!volumes)
        return;
    {
        MutexLock guard(sceneLock);
        ++clearingCount;
    }
    volumes->ClearTextures();
    if (const auto scene = DataSynkInstance.Get())
        scene->RefreshVolumes();
}

SceneTicket::SceneTicket() : volumes(OpenSceneVolumes()), bodyAreaNumber(OpenBodyAreaNumber()), clearings(clearingCount)
{
}

bool SceneTicket::IsValid() const
{
    const auto open = OpenSceneVolumes();
    return open && open == volumes.lock() && bodyAreaNumber == OpenBodyAreaNumber() && clearings == clearingCount;
}

bool AddSceneVolume(const std::shared_ptr<BasicVolumeTexture>& scan, const SceneTicket& ticket)
{
    MutexLock guard(sceneLock);
    const auto scene = DataSynkInstance.Get();
    const auto volumes = OpenSceneVolumes();
    if (!scene || !volumes || !ticket.IsValid())
        return false;
    scene->PrepareFor(*scan);
    volumes->AddTexture(scan, false);
    return true;
}

}
