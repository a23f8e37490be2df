#pragma once

#include "devices/Headset.h"
#include "vr/EyeRenderer.h"

#include <atomic>
#include <thread>

namespace osmara {

// The connection to a real headset: its frames on the main thread, and its devices on a thread of their own.
class SteamVRWrapper : public HeadsetConnection {
public:
    ~SteamVRWrapper() override;

    bool SetupContext() override;
    bool RenderFrame() override;
    void Shutdown() override;
    void ResetSeatedPose() override;
    bool PacesFrames() const override { return pacesFrames; }

    unsigned GetEyeTexture(int eye) const;   // 0 left, 1 right; none for another number, and none without a headset

private:
    bool BuildPrograms();
    void StartInputThread();
    void InputThreadLoop();
    void RunInputPasses();

    std::unique_ptr<HeadsetRuntime> runtime;   // outlives the thread
    EyeRenderer eyes;
    ProgramName sceneProgram, companionProgram;
    bool pacesFrames = false;

    std::atomic<bool> running = false;
    std::thread inputThread;
};

}
