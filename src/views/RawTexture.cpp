#include "views/RawTexture.h"

#include "gl/textures/TextureFormats.h"
#include "gui/Drawing.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>
#include <glm/common.hpp>

namespace osmara {

// Returns a property of the full-size image, which is level 0. The others are smaller copies of it.
static int GetTextureParameter(unsigned texture, unsigned parameter)
{
    constexpr int level = 0;
    int value = 0;
    glGetTextureLevelParameteriv(texture, level, parameter, &value);
    return value;
}

// A texture that the driver has moved out of the card's memory is not resident.
TextureState GetTextureState(unsigned texture)
{
    if (texture == 0 || !glIsTexture(texture))
        return TextureState::Missing;
    GLboolean isResident = GL_FALSE;
    constexpr int count = 1;
    const bool areAllResident = glAreTexturesResident(count, &texture, &isResident);
    return areAllResident ? TextureState::Usable : TextureState::NotResident;
}

// Unless the texture is usable, the result is empty, with the target 0.
TextureInfo InspectTexture(unsigned texture)
{
    TextureInfo info;
    if (GetTextureState(texture) != TextureState::Usable)
        return info;
    info.target = GetTextureTarget(texture);
    info.width = GetTextureParameter(texture, GL_TEXTURE_WIDTH);
    info.height = GetTextureParameter(texture, GL_TEXTURE_HEIGHT);
    info.depth = GetTextureParameter(texture, GL_TEXTURE_DEPTH);
    info.internalFormat = GetTextureParameter(texture, GL_TEXTURE_INTERNAL_FORMAT);
    if (info.target != 0) {
        info.isColor = HasColorComponents(info.target, info.internalFormat);
        info.isDepth = HasDepthComponents(info.target, info.internalFormat);
    }
    return info;
}

// The coordinates of `point` range from 0 to 1, to the right and down. Texture rows are counted from below, unless the
// picture is shown upside down.
glm::ivec2 FindTexel(const TextureInfo& info, const glm::dvec2& point, bool upsideDown)
{
    const glm::ivec2 size(info.width, info.height);
    const glm::ivec2 texelFromTop = glm::clamp(glm::ivec2(glm::dvec2(size) * point), glm::ivec2(0), size - 1);
    const int row = upsideDown ? texelFromTop.y : size.y - 1 - texelFromTop.y;
    return {texelFromTop.x, row};
}

// Reads a single texel of the full-size image, from its first slice, into a glm::vec4 or glm::ivec4.
template <class FourValues>
static FourValues ReadTexelAs(unsigned texture, const glm::ivec2& texel, unsigned format, unsigned type)
{
    constexpr int level = 0, z = 0, width = 1, height = 1, depth = 1;
    FourValues values(0);   // OpenGL sets only as many of them as the format has
    glGetTextureSubImage(texture, level, texel.x, texel.y, z, width, height, depth, format, type, sizeof(values),
                         &values);
    return values;
}

// Returns red, green, blue and alpha; of a depth texture, only the first value is set. Textures of integers can't be
// read as floating-point numbers, so they are converted here.
glm::vec4 ReadTexel(unsigned texture, const TextureInfo& info, const glm::ivec2& texel)
{
    const int type = GetTextureParameter(texture, GL_TEXTURE_RED_TYPE);
    const bool isInteger = type == GL_INT || type == GL_UNSIGNED_INT;
    if (info.isColor && isInteger)
        return glm::vec4(ReadTexelAs<glm::ivec4>(texture, texel, GL_RGBA_INTEGER, GL_INT));
    return ReadTexelAs<glm::vec4>(texture, texel, info.isColor ? GL_RGBA : GL_DEPTH_COMPONENT, GL_FLOAT);
}

// OpenGL's "swizzle" determines from which stored channels the texture's red, green, blue and alpha are taken. For a
// grey picture, the first three are taken from the same channel, and alpha is always 1. The destructor restores the
// texture's own swizzle.
ShownChannel::ShownChannel(unsigned texture, int channel) : texture(texture)
{
    glGetTextureParameteriv(texture, GL_TEXTURE_SWIZZLE_RGBA, ownSwizzle);
    static constexpr int asStored[] = {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
    if (channel == AllChannels) {
        glTextureParameteriv(texture, GL_TEXTURE_SWIZZLE_RGBA, asStored);
        return;
    }
    const int source = asStored[channel];   // from 0 for red to 3 for alpha
    const int grey[] = {source, source, source, GL_ONE};
    glTextureParameteriv(texture, GL_TEXTURE_SWIZZLE_RGBA, grey);
}

ShownChannel::~ShownChannel()
{
    glTextureParameteriv(texture, GL_TEXTURE_SWIZZLE_RGBA, ownSwizzle);
}

// Changes the blending and the colour mask, which the caller must restore. The mask protects the alpha values of the
// framebuffer, so that the form behind the texture keeps its opacity.
void PrepareToDrawTexture(bool blended)
{
    if (blended)
        glEnable(GL_BLEND);
    else
        glDisable(GL_BLEND);
    glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE);
    constexpr GLboolean red = GL_TRUE, green = GL_TRUE, blue = GL_TRUE, alpha = GL_FALSE;
    glColorMask(red, green, blue, alpha);
    SetGuiColor(Color::White);
}

}
