#pragma once

#include "gl/GLName.h"

#include <glm/vec2.hpp>

namespace osmara {

// Where one eye is drawn, with four samples a pixel, and the finished picture of it. Both functions that copy leave
// other framebuffers bound than before.
class EyeTarget {
public:
    bool Create(const glm::ivec2& newSize);   // false when the driver can't draw into it

    unsigned RenderFramebuffer() const { return renderFramebuffer; }
    unsigned Texture() const { return resolveTexture; }   // 0 before it is made

    void Resolve() const;
    void CopyTo(unsigned texture) const;   // of the same size; the bytes as they are, also into an sRGB texture

private:
    void Blit(unsigned from, unsigned to) const;

    glm::ivec2 size{0};
    TextureName depthStencil, renderTexture, resolveTexture;
    FramebufferName renderFramebuffer, resolveFramebuffer, copyFramebuffer;
};

}
