#include "gl/textures/FrameBufferObject.h"

#include "foundation/Log.h"
#include "gl/textures/ScreenTarget.h"
#include "gl/textures/TextureFormats.h"

namespace osmara {
namespace {

// Makes the texture of one layer. Without a size it has no memory, so the framebuffer can't be used.
TextureName MakeLayerTexture(unsigned target, unsigned format, int width, int height)
{
    constexpr int textureCount = 1, levels = 1;
    unsigned name = 0;
    glCreateTextures(target, textureCount, &name);
    glTextureParameteri(name, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTextureParameteri(name, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTextureParameteri(name, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    glTextureParameteri(name, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_BORDER);
    if (width > 0 && height > 0)   // OpenGL would report an error for a size of 0
        glTextureStorage2D(name, levels, format, width, height);
    return TextureName(name);
}

}

// Attaches the texture to the bound framebuffer. Returns whether OpenGL can draw into it.
static bool TryAttachment(GLenum attachment, unsigned texture)
{
    glFramebufferTexture(GL_FRAMEBUFFER, attachment, texture, TextureLevel);
    return CheckFramebufferStatus();
}

// Makes the textures into which colours are drawn, one for each layer. All stay attached to the bound framebuffer.
// Returns whether OpenGL can draw into each of them.
bool FrameBufferObject::CreateColourTextures()
{
    bool areUsable = true;
    for (int layer = 0; layer < count; ++layer) {
        colorTextures.push_back(MakeLayerTexture(target, GL_RGBA16F, width, height));
        areUsable &= TryAttachment(GL_COLOR_ATTACHMENT0 + layer, colorTextures[layer]);
    }
    return areUsable;
}

// Makes the textures for depth and stencil, one for each layer. Only one can be attached at a time, so each replaces
// the previous one. Returns whether OpenGL can draw into each of them.
bool FrameBufferObject::CreateDepthTextures()
{
    bool areUsable = true;
    for (int layer = 0; layer < count; ++layer) {
        depthTextures.push_back(MakeLayerTexture(target, GL_DEPTH24_STENCIL8, width, height));
        areUsable &= TryAttachment(GL_DEPTH_STENCIL_ATTACHMENT, depthTextures[layer]);
    }
    return areUsable;
}

// Call this once, with a current context. Afterwards, IsComplete returns whether OpenGL accepts the buffers, and the
// screen is bound again.
void FrameBufferObject::CreateBuffers(int newCount, int newWidth, int newHeight, unsigned textureTarget)
{
    count = newCount;
    target = textureTarget;
    if (!GLEW_EXT_framebuffer_object)   // the graphics card has no framebuffers
        return;
    width = newWidth;
    height = newHeight;
    framebuffer.Create();
    Bind();

    Log("Creating Render Texture " + String(count) + " @ " + String(width) + "x" + String(height));
    const bool areColoursUsable = CreateColourTextures();
    Log("Creating Depth Buffers");
    const bool areDepthsUsable = CreateDepthTextures();

    complete = areColoursUsable && areDepthsUsable;
    if (!complete) {
        Log("DANGER DANGER DANGER!");
        framebuffer.Reset();
    }
    glBindFramebuffer(GL_FRAMEBUFFER, ScreenFramebuffer);
    Log("Finished Buffers");
}

void FrameBufferObject::Bind()
{
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
}

// Directs all drawing to this layer. Call Bind first. `clearMask` are the bits of glClear, such as GL_COLOR_BUFFER_BIT;
// 0 clears nothing. All colour textures stay attached, but there is only one attachment for depth and stencil.
void FrameBufferObject::SelectTarget(int layer, unsigned clearMask, double clearDepth)
{
    glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, depthTextures[layer], TextureLevel);
    glDrawBuffer(GL_COLOR_ATTACHMENT0 + layer);
    if (clearMask) {
        glClearDepth(clearDepth);
        glClear(clearMask);
    }
}

void FrameBufferObject::Unbind()
{
    glBindFramebuffer(GL_FRAMEBUFFER, ScreenFramebuffer);
    glDrawBuffer(ScreenDrawBuffer);
}

void FrameBufferObject::BindColorTexture(int layer) const
{
    glBindTexture(target, colorTextures[layer]);
}

void FrameBufferObject::DrawLayer(unsigned texture, double x, double y, double drawnWidth, double drawnHeight) const
{
    glBindTexture(target, texture);
    DrawFlippedTexturedQuad(x, x + drawnWidth, y, y + drawnHeight);
}

void FrameBufferObject::DrawColorTexture(int layer, double x, double y, double drawnWidth, double drawnHeight) const
{
    DrawLayer(colorTextures[layer], x, y, drawnWidth, drawnHeight);
}

void FrameBufferObject::DrawDepthTexture(int layer, double x, double y, double drawnWidth, double drawnHeight) const
{
    DrawLayer(depthTextures[layer], x, y, drawnWidth, drawnHeight);
}

// Begins with the upper left corner. The upper edge of the texture has the coordinate t = 1, because OpenGL stores the
// bottom row first.
void DrawFlippedTexturedQuad(double x0, double x1, double y0, double y1)
{
    glBegin(GL_QUADS);
    glTexCoord2d(0, 1);
    glVertex2d(x0, y0);
    glTexCoord2d(1, 1);
    glVertex2d(x1, y0);
    glTexCoord2d(1, 0);
    glVertex2d(x1, y1);
    glTexCoord2d(0, 0);
    glVertex2d(x0, y1);
    glEnd();
}

bool CheckFramebufferStatus()
{
    const GLenum status = glCheckFramebufferStatus(GL_FRAMEBUFFER);
    if (status == GL_FRAMEBUFFER_COMPLETE)
        return true;
    static constexpr struct {
        GLenum status;
        const char* name;
    } knownErrors[] = {
        {GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT, "GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT"},
        {GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT, "GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT"},
        {GL_FRAMEBUFFER_INCOMPLETE_DRAW_BUFFER, "GL_FRAMEBUFFER_INCOMPLETE_DRAW_BUFFER"},
        {GL_FRAMEBUFFER_INCOMPLETE_READ_BUFFER, "GL_FRAMEBUFFER_INCOMPLETE_READ_BUFFER"},
        {GL_FRAMEBUFFER_UNSUPPORTED, "GL_FRAMEBUFFER_UNSUPPORTED"},
    };
    String errorName = "Unknown ERROR";
    for (const auto& error : knownErrors)
        if (error.status == status)
            errorName = error.name;
    Log("There was an error generating the proper framebuffer.");
    Log("CheckFramebufferStatus() ERROR:\n\t" + errorName + "\n" + String(status));
    return false;
}

}
