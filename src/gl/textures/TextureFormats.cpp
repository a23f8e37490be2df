#include "gl/textures/TextureFormats.h"

#include "gl/GLContext.h"

#include <GL/glew.h>

#include <atomic>

namespace osmara {

unsigned ChannelCountToFormat(int channels)
{
    constexpr GLenum formats[] = {0, GL_RED, GL_RG, GL_RGB, GL_RGBA};
    return channels >= 1 && channels <= 4 ? formats[channels] : 0;
}

unsigned ChannelCountToIntegerFormat(int channels)
{
    constexpr GLenum formats[] = {0, GL_RED_INTEGER, GL_RG_INTEGER, GL_RGB_INTEGER, GL_RGBA_INTEGER};
    return channels >= 1 && channels <= 4 ? formats[channels] : 0;
}

// Returns 0 for formats that this program doesn't use.
int InternalFormatChannelCount(unsigned internalFormat)
{
    switch (internalFormat) {
    case GL_COLOR_INDEX:
    case GL_STENCIL_INDEX:
    case GL_DEPTH_COMPONENT:
    case GL_RED:
    case GL_GREEN:
    case GL_BLUE:
    case GL_ALPHA:
    case GL_LUMINANCE:
    case GL_INTENSITY:
    case GL_R8:
    case GL_R16:
    case GL_R16F:
    case GL_R32F:
    case GL_R8I:
    case GL_R8UI:
    case GL_R16I:
    case GL_R16UI:
    case GL_R32I:
    case GL_R32UI:
    case GL_RED_INTEGER:
    case GL_GREEN_INTEGER:
    case GL_BLUE_INTEGER:
    case GL_ALPHA_INTEGER:
        return 1;
    case GL_RG:
    case GL_RG8:
    case GL_RG16:
    case GL_RG16F:
    case GL_RG32F:
    case GL_RG8I:
    case GL_RG8UI:
    case GL_RG16I:
    case GL_RG16UI:
    case GL_RG32I:
    case GL_RG32UI:
        return 2;
    case GL_RGB:
    case GL_RGB8:
    case GL_RGB10:
    case GL_RGB12:
    case GL_RGB16:
    case GL_RGB16F:
    case GL_RGB32F:
    case GL_RGB8I:
    case GL_RGB8UI:
    case GL_RGB16I:
    case GL_RGB16UI:
    case GL_RGB32I:
    case GL_RGB32UI:
        return 3;
    case GL_RGBA:
    case GL_RGBA8:
    case GL_RGBA12:
    case GL_RGBA16:
    case GL_RGBA16F:
    case GL_RGBA32F:
    case GL_RGBA8I:
    case GL_RGBA8UI:
    case GL_RGBA16I:
    case GL_RGBA16UI:
    case GL_RGBA32I:
    case GL_RGBA32UI:
        return 4;
    default:
        return 0;
    }
}

unsigned InternalFormatToFormat(unsigned internalFormat)
{
    return ChannelCountToFormat(InternalFormatChannelCount(internalFormat));
}

static bool HasComponents(unsigned target, unsigned internalFormat, unsigned components)
{
    int answer = 0;
    glGetInternalformativ(target, internalFormat, components, 1, &answer);
    return answer == 1;
}

bool HasColorComponents(unsigned target, unsigned internalFormat)
{
    return HasComponents(target, internalFormat, GL_COLOR_COMPONENTS);
}

bool HasDepthComponents(unsigned target, unsigned internalFormat)
{
    return HasComponents(target, internalFormat, GL_DEPTH_COMPONENTS);
}

// Only asks OpenGL until it has answered once, so later calls need no context.
int GetMaxTextureSize()
{
    static std::atomic<int> knownSize = 0;   // 0 until it is known
    if (!knownSize) {
        int size = 0;
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &size);
        knownSize = size;
    }
    return knownSize;
}

// A proxy texture has no memory. Its width only becomes the requested one if OpenGL could make such a texture.
bool CanHoldTexture3D(int width, int height, int depth, unsigned internalFormat)
{
    constexpr int border = 0;
    constexpr const void* noData = nullptr;
    const GLenum format = InternalFormatToFormat(internalFormat);
    glTexImage3D(GL_PROXY_TEXTURE_3D, TextureLevel, GLint(internalFormat), width, height, depth, border, format,
                 GL_FLOAT, noData);
    int acceptedWidth = 0;
    glGetTexLevelParameteriv(GL_PROXY_TEXTURE_3D, TextureLevel, GL_TEXTURE_WIDTH, &acceptedWidth);
    ClearGLErrors();   // the return value reports the failure
    return acceptedWidth == width;
}

}
