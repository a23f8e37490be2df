#include "vr/SteamVRWrapper.h"

#include "foundation/DateTime.h"
#include "gl/textures/FrameBufferObject.h"
#include "gui/tasks/RunCatchingExceptions.h"
#include "platform/MiniDumper.h"
#include "template/DataSynk.h"
#include "vr/InputPass.h"
#include "vr/VRProgram.h"

#include <GL/glew.h>

namespace osmara {

SteamVRWrapper::~SteamVRWrapper()
{
    SteamVRWrapper::Shutdown();
}

// Connects the headset. Returns false and logs the reason if that fails; everything is then released again. Main
// thread.
bool SteamVRWrapper::SetupContext()
{
    constexpr char caller[] = "SteamVRWrapper::SetupContext";   // for the log
    std::string error;
    runtime = HeadsetRuntime::Open(error);
    if (!runtime) {
        VRLog("%s - Failed to initialize VR Compositor! %s\n", caller, error.c_str());
        return false;
    }
    const bool canDraw = BuildPrograms() && eyes.CreateEyeTargets(runtime->EyeSize());
    if (!canDraw) {
        VRLog("%s - Unable to draw for the headset\n", caller);
        Shutdown();
        return false;
    }
    StartInputThread();
    ResetSeatedPose();
    return true;
}

// Builds two programs. Nothing is drawn with them so far, so this only tests the driver. Returns false if it can't
// build them: the headset is then not used.
bool SteamVRWrapper::BuildPrograms()
{
    constexpr uint16_t sceneVertex = 814, sceneFragment = 815, companionVertex = 816, companionFragment = 817;
    sceneProgram = CompileVRProgram("Scene", sceneVertex, sceneFragment);
    const bool hasMatrix = sceneProgram && glGetUniformLocation(sceneProgram, "matrix") != -1;
    if (!hasMatrix) {
        VRLog("Unable to find matrix uniform in scene shader\n");
        return false;
    }
    companionProgram = CompileVRProgram("CompanionWindow", companionVertex, companionFragment);
    return companionProgram != 0;
}

// Disconnects the headset. Does nothing if there is no connection.
void SteamVRWrapper::Shutdown()
{
    // The input thread uses the runtime, so it must end first.
    running = false;
    if (inputThread.joinable())
        inputThread.join();

    if (runtime)
        ReleaseMainView();
    runtime.reset();
    eyes = {};
    sceneProgram.Reset();
    companionProgram.Reset();
    pacesFrames = false;
}

// Called in each pass of the main loop. Returns false once the headset is lost; the caller then disconnects it. While
// the headset shows our frames, this also waits until the next one is due.
bool SteamVRWrapper::RenderFrame()
{
    if (!runtime)
        return false;

    const HeadsetFrame frame = runtime->BeginFrame();
    bool isConnected = frame.state != HeadsetFrame::Lost;
    pacesFrames = frame.state == HeadsetFrame::Wanted;
    if (pacesFrames)
        isConnected = ShowFrame(frame);
    else
        ReleaseMainView();   // the mouse moves the desktop's 3D view again

    if (const std::string error = runtime->TakeError(); !error.empty())
        VRLog("Headset: %s\n", error.c_str());
    if (!isConnected)
        VRLog("The headset is gone\n");
    return isConnected;
}

// Draws the room, and gives both eyes' pictures to the headset. Returns false if the headset is lost. Call this exactly
// once after each BeginFrame that wants a picture.
bool SteamVRWrapper::ShowFrame(const HeadsetFrame& frame)
{
    eyes.Render(frame);
    const auto copyEye = [&](int eye, unsigned texture) { eyes.Target(eye).CopyTo(texture); };
    const bool isConnected = runtime->EndFrame(copyEye);
    FrameBufferObject::Unbind();   // copying has bound other framebuffers than the window's
    return isConnected;
}

// Undoes how the controllers have moved the anatomy in the headset, which is the "second view". The anatomy stays moved
// by one millimetre along each axis, which is too little to notice.
static void ResetSecondView(TemplatePlacement& placement)
{
    placement.secondViewTranslate = {1, 1, 1, 1};   // the fourth is always 1
    placement.secondViewRotate = glm::dmat4(1);
    placement.secondViewScale = 1;
}

// Makes the wearer's present position the room's origin, and shows the anatomy where it was at first.
void SteamVRWrapper::ResetSeatedPose()
{
    if (!runtime)
        return;
    runtime->ResetSeatedPose();
    if (const auto area = GetOpenBodyArea())
        area->placement.Change(ResetSecondView);
}

unsigned SteamVRWrapper::GetEyeTexture(int eye) const
{
    return eye == 0 || eye == 1 ? eyes.Target(eye).Texture() : 0;
}

// --- The input thread

void SteamVRWrapper::StartInputThread()
{
    running = true;
    inputThread = std::thread([this] { InputThreadLoop(); });
}

// The input thread's main function. If a handler throws an exception, it is logged, and the input passes begin again.
void SteamVRWrapper::InputThreadLoop()
{
    EnableStackOverflowReports();
    // RunCatchingExceptions makes the desktop draw a frame when it returns. So it runs all passes at once, not each
    // one.
    while (running)
        RunCatchingExceptions("SteamVRWrapper::InputThreadLoop", [this] { RunInputPasses(); });

    const TrackedDevices noDevices{};   // releases all buttons
    RunCatchingExceptions("SteamVRWrapper::InputThreadLoop", [&] { RunInputPass(noDevices, Milliseconds()); });
}

// Returns when the connection is shut down. The interval also limits how fast a controller can move the anatomy, which
// moves by a quarter of a millimetre at most in each pass (see PullSecondView).
void SteamVRWrapper::RunInputPasses()
{
    constexpr std::chrono::milliseconds interval(1);
    while (running) {
        std::this_thread::sleep_for(interval);
        const InputResult result = RunInputPass(runtime->ReadDevices(), Milliseconds());
        for (const HapticPulse& pulse : result.pulses)
            runtime->TriggerHapticPulse(pulse.device, pulse.microseconds);
    }
}

}
