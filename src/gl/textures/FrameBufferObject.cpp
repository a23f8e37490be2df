#include "gl/textures/FrameBufferObject.h"

#include "foundation/Log.h"
#include "gl/textures/ScreenTarget.h"

namespace osmara {
namespace {

TextureName MakeLayer(unsigned target, unsigned format, int width, int height)
{
    unsigned name = 0;
    glCreateTextures(target, 1, &name);
    glTextureParameteri(name, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTextureParameteri(name, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTextureParameteri(name, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    glTextureParameteri(name, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_BORDER);
    if (width > 0 && height > 0)   // OpenGL refuses a size of 0; the target then can't be used
        glTextureStorage2D(name, 1, format, width, height);
    return TextureName(name);
}

}

void FrameBufferObject::CreateBuffers(int newCount, int newWidth, int newHeight, unsigned textureTarget)
{
    count = newCount;
    target = textureTarget;
    complete = GLEW_EXT_framebuffer_object;
    if (!complete)
        return;
    width = newWidth;
    height = newHeight;

    framebuffer.Create();
    Bind();
    Log("Creating Render Texture " + String(count) + " @ " + String(width) + "x" + String(height));
    for (int i = 0; i < count; ++i) {
        colorTextures.push_back(MakeLayer(target, GL_RGBA16F, width, height));
        glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0 + i, colorTextures[i], 0);
        complete &= CheckFramebufferStatus();
    }
    Log("Creating Depth Buffers");
    for (int i = 0; i < count; ++i) {
        depthTextures.push_back(MakeLayer(target, GL_DEPTH24_STENCIL8, width, height));
        glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, depthTextures[i], 0);
        complete &= CheckFramebufferStatus();
    }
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

void FrameBufferObject::SelectTarget(int layer, unsigned clearMask, double clearDepth)
{
    glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, depthTextures[layer], 0);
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
        const char* text;
    } reasons[] = {
        {GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT, "GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT"},
        {GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT, "GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT"},
        {GL_FRAMEBUFFER_INCOMPLETE_DRAW_BUFFER, "GL_FRAMEBUFFER_INCOMPLETE_DRAW_BUFFER"},
        {GL_FRAMEBUFFER_INCOMPLETE_READ_BUFFER, "GL_FRAMEBUFFER_INCOMPLETE_READ_BUFFER"},
        {GL_FRAMEBUFFER_UNSUPPORTED, "GL_FRAMEBUFFER_UNSUPPORTED"},
    };
    String text = "Unknown ERROR";
    for (const auto& reason : reasons)
        if (reason.status == status)
            text = reason.text;
    Log("There was an error generating the proper framebuffer.");
    Log("CheckFramebufferStatus() ERROR:\n\t" + text + "\n" + String(status));
    return false;
}

}
