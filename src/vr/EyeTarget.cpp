#include "vr/EyeTarget.h"

#include "gl/GLScopes.h"
#include "gl/textures/FrameBufferObject.h"

#include <GL/glew.h>

namespace osmara {

// Returns false if the driver can't draw into framebuffers of these kinds. Afterwards the screen is bound again.
bool EyeTarget::Create(const glm::ivec2& newSize)
{
    size = newSize;
    const bool canRender = CreateRenderFramebuffer();
    const bool canResolve = CreateResolveFramebuffer();
    copyFramebuffer.Create();   // CopyTo attaches a texture to it
    FrameBufferObject::Unbind();
    return canRender && canResolve;
}

// The eye is drawn into this one, with several samples for each pixel.
bool EyeTarget::CreateRenderFramebuffer()
{
    renderFramebuffer.Create();
    glBindFramebuffer(GL_FRAMEBUFFER, renderFramebuffer);
    AttachMultisample(depthStencil, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL_ATTACHMENT);
    AttachMultisample(renderTexture, GL_RGBA8, GL_COLOR_ATTACHMENT0);
    return CheckFramebufferStatus();
}

// Creates the texture, and attaches it to the bound framebuffer.
void EyeTarget::AttachMultisample(TextureName& texture, unsigned format, unsigned attachment) const
{
    constexpr int samples = 4, level = 0;
    texture.Create();
    glBindTexture(GL_TEXTURE_2D_MULTISAMPLE, texture);
    glTexImage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, samples, format, size.x, size.y, GL_TRUE);
    glBindTexture(GL_TEXTURE_2D_MULTISAMPLE, 0);
    glFramebufferTexture2D(GL_FRAMEBUFFER, attachment, GL_TEXTURE_2D_MULTISAMPLE, texture, level);
}

// Creates the texture for the finished picture, with one sample for each pixel and no smaller copies.
void EyeTarget::CreateResolveTexture()
{
    constexpr int level = 0, border = 0;
    const void* const noPixels = nullptr;
    resolveTexture.Create();
    glBindTexture(GL_TEXTURE_2D, resolveTexture);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level);
    glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size.x, size.y, border, GL_RGBA, GL_UNSIGNED_BYTE, noPixels);
    glBindTexture(GL_TEXTURE_2D, 0);
}

// Returns false if the driver can't draw into such a framebuffer.
bool EyeTarget::CreateResolveFramebuffer()
{
    constexpr int level = 0, drawBuffer = 0;
    resolveFramebuffer.Create();
    glBindFramebuffer(GL_FRAMEBUFFER, resolveFramebuffer);
    CreateResolveTexture();
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, resolveTexture, level);
    if (!CheckFramebufferStatus())
        return false;
    const float transparent[4] = {};   // the desktop shows this until the headset wakes up
    glClearBufferfv(GL_COLOR, drawBuffer, transparent);
    return true;
}

// Copies the colours unchanged, without a conversion to or from sRGB. Afterwards the two framebuffers stay bound.
void EyeTarget::Blit(unsigned from, unsigned to) const
{
    const PushedAttributes savedState(GL_ENABLE_BIT);
    glDisable(GL_FRAMEBUFFER_SRGB);
    glDisable(GL_SCISSOR_TEST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to);
    glBlitFramebuffer(0, 0, size.x, size.y, 0, 0, size.x, size.y, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

void EyeTarget::Resolve() const
{
    Blit(renderFramebuffer, resolveFramebuffer);
}

// Copies the finished picture into a texture of the headset's runtime, which must have the same size.
void EyeTarget::CopyTo(unsigned texture) const
{
    constexpr int level = 0;
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, copyFramebuffer);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, level);
    Blit(resolveFramebuffer, copyFramebuffer);
    // Keep no reference to the texture, which belongs to the runtime.
    constexpr unsigned noTexture = 0;
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, noTexture, level);
}

}
