#pragma once

#include "gl/view/FragmentLists.h"
#include "gl/view/OpaqueSurfaces.h"

#include <functional>
#include <memory>

namespace osmara {

class FrameBufferObject;

// Draws transparent surfaces in the right order, whatever order they come in. Up to ten layers of a pixel count, half
// of them from the front and half from the back; the alpha of the result is that of the front ones.
class DualDepthPeel {
public:
    enum class Surfaces { Transparent, AllOpaque };

    // Draws the scene into one layer of the target, colour and scaled depth, and leaves the screen bound. The scene is
    // drawn once or several times, with the program that is current at each call; it sets that program's uniforms, but
    // not the program.
    void Render(const std::shared_ptr<FrameBufferObject>& target, int layer, const std::function<void()>& scene,
                Surfaces surfaces = Surfaces::Transparent);

    // The same picture in up to seven passes, each of which peels off the nearest and the farthest layer that is left.
    // It needs no more memory for more fragments, so Render comes here when they are too many.
    void Peel(const std::shared_ptr<FrameBufferObject>& target, int layer, const std::function<void()>& scene);

private:
    FragmentLists lists;
    OpaqueSurfaces opaque;
    struct Buffers;
    std::shared_ptr<Buffers> buffers;   // made for the size of the last target that was peeled
};

}
