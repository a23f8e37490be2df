#pragma once

#include "platform/headset/TrackedDevices.h"

#include <functional>
#include <memory>
#include <string>

namespace osmara {

// What is to be drawn for the headset next.
struct HeadsetFrame {
    enum State {
        Lost,     // unplugged, or its runtime wants the program to leave it
        Unseen,   // it sleeps, or shows something else: nothing is to be drawn
        Wanted
    };
    struct Eye {
        glm::dmat4 eyeToHead{1};
        double left = -0.8, right = 0.8, down = -0.8, up = 0.8;   // the edges of its view, in radians from its axis
    };

    State state = Unseen;
    DevicePose head;   // the last one that was valid
    std::array<Eye, 2> eyes;
};

// A session with the system's OpenXR runtime. It belongs to the main thread and its OpenGL context, but for the two
// functions that say otherwise.
class HeadsetRuntime {
public:
    // Without a runtime the loader would print errors at every start. Call it before there are other threads.
    static void SilenceLoader();
    static bool IsHeadsetPresent(std::string& reason);                 // why not; empty where no runtime is installed
    static std::unique_ptr<HeadsetRuntime> Open(std::string& error);   // empty when it fails
    ~HeadsetRuntime();
    // Whether the process is tied to a runtime: it then has to leave at once when it ends, since some hang at its exit.
    static bool IsInUse();
    static void Leave();   // for tests, which meet several

    glm::ivec2 EyeSize() const;   // pixels

    // Waits until the headset is ready for a frame; returns at once while it sleeps. A wanted frame must be ended:
    // the function copies each eye's picture into an sRGB texture of the runtime. False when the headset is lost.
    HeadsetFrame BeginFrame();
    using CopyEye = std::function<void(int eye, unsigned texture)>;
    bool EndFrame(const CopyEye& copy);
    std::string TakeError();   // what went wrong in frames since the last call; the same is not told twice in a row

    // The room's origin moves to where the head is next seen, and turns to its heading. The floor stays level.
    void ResetSeatedPose();

    // For one other thread, which must end before this object does. No button is held while others have the focus.
    TrackedDevices ReadDevices();
    void TriggerHapticPulse(int device, int microseconds);

private:
    struct Session;
    explicit HeadsetRuntime(std::unique_ptr<Session> session);

    const std::unique_ptr<Session> session;
};

}
