#pragma once

#include "template/DataSynk.h"
#include "volume/VolumeTexture.h"

#include <algorithm>

namespace osmara {

// Of a file whose structures or lines would lie elsewhere here.
inline constexpr const char* SavedInAnotherArea = "This was saved in another body area. Open that one first.";

// The scans of the scene at this moment. Each is empty while there is none, as after going home.

inline std::shared_ptr<VolumeTexture> SceneScans()
{
    const auto scene = DataSynkInstance.Get();
    return scene ? scene->GetVolumeTexture() : nullptr;
}

// Whether the volume is still in one of the scene's lists. One that the user has removed lives on with whoever holds
// it, and so does a whole list after going home.
inline bool IsListed(const std::shared_ptr<BasicVolumeTexture>& volume)
{
    const auto scene = DataSynkInstance.Get();
    const auto set = volume ? volume->GetParent() : nullptr;
    return scene && set && (set == scene->GetVolumeTexture() || set == scene->overlayVolume) &&
           std::ranges::count(set->GetTextures(), volume) > 0;
}

inline std::shared_ptr<BasicVolumeTexture> SelectedScan()
{
    const auto scans = SceneScans();
    return scans ? scans->GetSelectedTexture() : nullptr;
}

}
