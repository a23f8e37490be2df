#pragma once

#include "foundation/Instance.h"
#include "foundation/Log.h"

#include <functional>

namespace osmara {

// A frame grabber, whose picture can be shown over the scene.
class CaptureBase {
public:
    virtual ~CaptureBase() = default;
    virtual bool HasSignal() = 0;
    virtual void Draw() = 0;   // into the whole window
    virtual void Grab() = 0;   // every 10 ms, on a thread of its own
};

inline Instance<CaptureBase> CaptureDevice;

// The grabber of this machine; empty when there is none. No kind is supported yet; a test may put one in place.
inline std::function<std::shared_ptr<CaptureBase>()> FindCaptureDevice = [] {
    Log("No library for frame grabbers");
    return std::shared_ptr<CaptureBase>();
};

}
