#pragma once

#include "gl/GLName.h"

#include <functional>

namespace osmara {

class FrameBufferObject;

// Surfaces that hide all behind them, in one ordinary pass. It has a depth texture of its own, from which the scaled
// depth of the views is worked out afterwards.
class OpaqueSurfaces {
public:
    // Into a layer that is bound and cleared. False, with nothing drawn, when the driver lacks the means.
    bool Render(const FrameBufferObject& target, int layer, const std::function<void()>& scene);

private:
    void MakeDepth(int newWidth, int newHeight);

    FramebufferName framebuffer;
    TextureName depth;
    int width = 0, height = 0;
};

}
