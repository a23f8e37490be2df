#include "vr/kit/Frame3D.h"

#include "foundation/FitSize.h"
#include "volume/TextureTools.h"
#include "vr/kit/Programs3D.h"

#include <GL/glew.h>

namespace osmara {

// Shows nothing if `id` is not the name of an existing texture. Main thread.
void Frame3D::SetTexture(unsigned id)
{
    textureId = glIsTexture(id) ? id : 0;
    if (!textureId)
        return;
    constexpr int level = 0;
    glGetTextureLevelParameteriv(id, level, GL_TEXTURE_WIDTH, &textureWidth);
    glGetTextureLevelParameteriv(id, level, GL_TEXTURE_HEIGHT, &textureHeight);
    int samples = 0;   // for each pixel; 0 in all textures but multisample ones
    glGetTextureLevelParameteriv(id, level, GL_TEXTURE_SAMPLES, &samples);
    textureTarget = samples > 0 ? GL_TEXTURE_2D_MULTISAMPLE : GetTextureTarget(id);
}

// Draws the texture on the panel or, with `fullWindow`, over the whole picture of the eye. Only 2D textures are drawn,
// with one or several samples a pixel.
void Frame3D::DrawSelf(const glm::mat4& world)
{
    const bool isMultisample = textureTarget == GL_TEXTURE_2D_MULTISAMPLE;
    const bool canDraw = textureId && (isMultisample || textureTarget == GL_TEXTURE_2D);
    if (!canDraw)
        return;
    constexpr unsigned textureUnit = 0, noTexture = 0;   // the unit is the one that the shaders read
    glBindTextureUnit(textureUnit, textureId);
    if (fullWindow) {
        DrawTextureOverEye(isMultisample, invert);
    } else if (isMultisample) {
        DrawMultisampleSquare();
    } else {
        const glm::vec2 size = FitSize({textureWidth, textureHeight}, GetSize());
        DrawTextureQuad(MakeCorners(world * Translation({0, 0, ContentOffset}), size), invert);
    }
    glBindTextureUnit(textureUnit, noTexture);
}

}
