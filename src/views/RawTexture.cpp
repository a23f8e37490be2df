#include "views/RawTexture.h"

#include "gl/textures/TextureFormats.h"
#include "gui/Drawing.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>
#include <glm/common.hpp>

namespace osmara {

static int LevelParameter(unsigned texture, unsigned parameter)
{
    int value = 0;
    glGetTextureLevelParameteriv(texture, 0, parameter, &value);
    return value;
}

TextureState GetTextureState(unsigned texture)
{
    if (texture == 0 || !glIsTexture(texture))
        return TextureState::Missing;
    GLboolean resident = GL_FALSE;
    return glAreTexturesResident(1, &texture, &resident) ? TextureState::Usable : TextureState::NotResident;
}

TextureInfo InspectTexture(unsigned texture)
{
    TextureInfo info;
    if (GetTextureState(texture) != TextureState::Usable)
        return info;
    info.target = GetTextureTarget(texture);
    info.width = LevelParameter(texture, GL_TEXTURE_WIDTH);
    info.height = LevelParameter(texture, GL_TEXTURE_HEIGHT);
    info.depth = LevelParameter(texture, GL_TEXTURE_DEPTH);
    info.internalFormat = LevelParameter(texture, GL_TEXTURE_INTERNAL_FORMAT);
    if (info.target != 0) {
        info.isColor = HasColorComponents(info.target, info.internalFormat);
        info.isDepth = HasDepthComponents(info.target, info.internalFormat);
    }
    return info;
}

glm::ivec2 FindTexel(const TextureInfo& info, const glm::dvec2& point, bool upsideDown)
{
    const glm::ivec2 size(info.width, info.height);
    const glm::ivec2 fromTop = glm::clamp(glm::ivec2(glm::dvec2(size) * point), glm::ivec2(0), size - 1);
    return {fromTop.x, upsideDown ? fromTop.y : size.y - 1 - fromTop.y};
}

glm::vec4 ReadTexel(unsigned texture, const TextureInfo& info, const glm::ivec2& texel)
{
    const auto read = [&](unsigned format, unsigned type, void* values) {
        glGetTextureSubImage(texture, 0, texel.x, texel.y, 0, 1, 1, 1, format, type, 4 * sizeof(float), values);
    };
    const int type = LevelParameter(texture, GL_TEXTURE_RED_TYPE);
    if (info.isColor && (type == GL_INT || type == GL_UNSIGNED_INT)) {
        glm::ivec4 numbers(0);
        read(GL_RGBA_INTEGER, GL_INT, &numbers);
        return glm::vec4(numbers);
    }
    glm::vec4 values(0);
    read(info.isColor ? GL_RGBA : GL_DEPTH_COMPONENT, GL_FLOAT, &values);
    return values;
}

ShownChannel::ShownChannel(unsigned texture, int channel) : texture(texture)
{
    glGetTextureParameteriv(texture, GL_TEXTURE_SWIZZLE_RGBA, own);
    static constexpr int channels[] = {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
    const int source = channels[channel < 0 ? 0 : channel];
    const int grey[] = {source, source, source, GL_ONE};
    glTextureParameteriv(texture, GL_TEXTURE_SWIZZLE_RGBA, channel < 0 ? channels : grey);
}

ShownChannel::~ShownChannel()
{
    glTextureParameteriv(texture, GL_TEXTURE_SWIZZLE_RGBA, own);
}

void PrepareToDrawTexture(bool blended)
{
    blended ? glEnable(GL_BLEND) : glDisable(GL_BLEND);
    glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_FALSE);
    SetGuiColor(Color::White);
}

}
