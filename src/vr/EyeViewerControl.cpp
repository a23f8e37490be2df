#include "vr/EyeViewerControl.h"

#include "foundation/FitSize.h"
#include "gl/GLScopes.h"
#include "gl/textures/TextureFormats.h"
#include "gui/Projection.h"
#include "gui/tasks/FrameRequest.h"
#include "views/RawTexture.h"

#include <GL/glew.h>
#include <utility>

namespace osmara {

EyeViewerControl::EyeViewerControl(String name, int top, int left, int width, int height)
    : Control(std::move(name), top, left, width, height)
{
}

void EyeViewerControl::SetTexture(unsigned newTexture)
{
    if (std::exchange(texture, newTexture) != newTexture)
        RequestFrame();
    const TextureInfo info = InspectTexture(texture);
    const bool canShow = info.target == GL_TEXTURE_2D && InternalFormatChannelCount(info.internalFormat) > 0;
    textureWidth = canShow ? info.width : 0;
    textureHeight = canShow ? info.height : 0;
}

void EyeViewerControl::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    const int w = textureWidth, h = textureHeight;
    if (!keepBounds && w > 0 && h > 0) {
        newWidth = std::min(newWidth, w);
        newHeight = newWidth * h / w;
    }
    Control::SetBounds(newTop, newLeft, newWidth, newHeight);
}

void EyeViewerControl::Draw()
{
    if (textureWidth == 0 || textureHeight == 0)
        return;
    const glm::dvec2 size = FitSize(glm::dvec2(textureWidth, textureHeight), glm::dvec2(width, height));
    const PushedAttributes attributes(GL_ALL_ATTRIB_BITS);
    PrepareToDrawTexture(true);
    glActiveTexture(GL_TEXTURE0);
    glEnable(GL_TEXTURE_2D);
    glBindTexture(GL_TEXTURE_2D, texture);
    DrawTexturedQuad(0, 1, 0, 1, 0, size.x, 0, size.y);
    glBindTexture(GL_TEXTURE_2D, 0);
}

}
