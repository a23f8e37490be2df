#pragma once

#include <cstdint>
#include <memory>

namespace osmara {

class BasicVolumeTexture;
class VolumeTexture;

// The volumes of the scene; null while no body area is open. They can go at any time: ask once for each step.
std::shared_ptr<VolumeTexture> OpenSceneVolumes();

// The same, but tells the user when there are none.
std::shared_ptr<VolumeTexture> RequireSceneVolumes();

void ClearSceneVolumes();   // main thread

// The scene that a load is meant for. Make one on the main thread when the user asks for the load, after any
// ClearSceneVolumes, and give the worker a copy: one patient's scan must not join the scene of the next.
class SceneTicket {
public:
    SceneTicket();
    bool IsValid() const;   // false once the scene was cleared or the body area closed

private:
    std::weak_ptr<VolumeTexture> volumes;
    int bodyAreaNumber;
    uint64_t clearings;
};

// After the others; upload it first, where time is. False, and the scan is dropped, when the ticket is no longer valid.
// When the current slice misses the scan, the views go to its middle.
bool AddSceneVolume(const std::shared_ptr<BasicVolumeTexture>& scan, const SceneTicket& ticket);

}
