#include "vr/kit/Frame3D.h"

#include "foundation/FitSize.h"
#include "volume/TextureTools.h"
#include "vr/kit/Programs3D.h"

#include <GL/glew.h>

namespace osmara {

void Frame3D::SetTexture(unsigned id)
{
    textureId = glIsTexture(id) ? id : 0;
    if (!textureId)
        return;
    glGetTextureLevelParameteriv(id, 0, GL_TEXTURE_WIDTH, &textureWidth);
    glGetTextureLevelParameteriv(id, 0, GL_TEXTURE_HEIGHT, &textureHeight);
    int samples = 0;
    glGetTextureLevelParameteriv(id, 0, GL_TEXTURE_SAMPLES, &samples);
    textureTarget = samples > 0 ? GL_TEXTURE_2D_MULTISAMPLE : GetTextureTarget(id);
}

void Frame3D::DrawSelf(const glm::mat4& world)
{
    const bool isPlain = textureTarget == GL_TEXTURE_2D;
    if (!textureId || (!isPlain && textureTarget != GL_TEXTURE_2D_MULTISAMPLE))
        return;
    const auto program = fullWindow
                             ? isPlain ? &Programs3D::ScreenTextureProgram : &Programs3D::ScreenMultisampleProgram
                         : isPlain ? &Programs3D::QuadTextureProgram
                                   : &Programs3D::MultisampleQuadProgram;
    const glm::vec2 size = FitSize({textureWidth, textureHeight}, GetSize());
    glBindTextureUnit(0, textureId);
    DrawTextureQuad(program, MakeCorners(world * Translation({0, 0, ContentOffset}), size), invert);
    glBindTextureUnit(0, 0);
}

}
