#pragma once

#include <memory>

namespace osmara {

class BasicVolumeTexture;
class VolumeTexture;

// The volumes of the scene; null while no body area is open. They can go at any time: ask once for each step.
std::shared_ptr<VolumeTexture> OpenSceneVolumes();

// The same, but tells the user when there are none.
std::shared_ptr<VolumeTexture> RequireSceneVolumes();

void AddSceneVolume(const std::shared_ptr<BasicVolumeTexture>& scan);   // after the others

void ClearSceneVolumes();   // main thread

}
