#pragma once

#include "foundation/Guarded.h"
#include "foundation/Instance.h"

#include <cstdint>

namespace osmara {

// Where the video lies, in pixels of the window.
struct OverlayPlace {
    int left = 0, top = 0;
    unsigned width = 0, height = 0;
};

// A frame grabber, whose picture can be shown below the scene.
class CaptureBase {
public:
    virtual ~CaptureBase() = default;

    virtual bool HasSignal() = 0;
    virtual void Draw() = 0;          // into the whole window; a device that is drawn asks for frames as it needs them
    virtual void Update() = 0;        // while its picture is on: in every pass of the main loop, drawn or not
    virtual void Grab() = 0;          // every 10 ms, on a thread of its own
    virtual uint32_t Restart() = 0;   // chooses the input anew; 0 when it runs

    enum Kind { Unknown, RGB };
    std::atomic<Kind> kind = Unknown;
    std::atomic<unsigned> framesGrabbed = 0, framesDrawn = 0;
    Guarded<OverlayPlace> overlay;
};

inline Instance<CaptureBase> CaptureDevice;

// The grabber of this machine, running; empty when there is none. Main thread, with its context.
std::shared_ptr<CaptureBase> FindCaptureDevice();

}
