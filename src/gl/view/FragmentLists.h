#pragma once

#include "gl/GLName.h"

#include <cstddef>
#include <functional>

namespace osmara {

class Shader;

// Transparent surfaces in one pass over the scene: each pixel collects its fragments in a list, and they are then
// sorted and blended as the peeling would.
class FragmentLists {
public:
    // Into the bound framebuffer of that size, whose colour and depth are cleared. False, with no colour drawn, when
    // the fragments don't fit into a buffer or the driver lacks the means.
    bool Render(int width, int height, const std::function<void()>& scene);

    static inline size_t MostBytes = size_t(1) << 30;   // of one view's nodes; the driver may allow less

private:
    struct Storage {
        BufferName buffer;
        size_t bytes = 0;   // none when there is no room
        void Reserve(size_t wanted);
    };
    struct Binding;
    bool ReserveNodes(size_t wanted);
    size_t Collect(Shader& program, int width, const std::function<void()>& scene);

    Storage heads, counters, nodes;
    TextureName nodeTexture;   // by which programs know the nodes: some drivers' storage blocks end at 128 MB
};

}
