#pragma once

#include <functional>
#include <memory>

namespace osmara {

class FrameBufferObject;

// Draws transparent surfaces in the right order, whatever order they come in: each pass over the scene peels off the
// nearest and the farthest layer that is left of every pixel.
class DualDepthPeel {
public:
    // Draws the scene into one layer of the target, colour and depth, and leaves the screen bound. The scene is drawn
    // several times, with the program that is current at each call; it sets that program's uniforms, but not the
    // program. Up to ten layers of a pixel count. The layer's alpha is that of the layers peeled from the front.
    void Render(const std::shared_ptr<FrameBufferObject>& target, int layer, const std::function<void()>& scene);

private:
    struct Buffers;
    std::shared_ptr<Buffers> buffers;   // made for the size of the last target
};

}
