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

// Shows nothing if `newTexture` is 0, or a kind of texture that can't be drawn. Main thread.
void EyeViewerControl::SetTexture(unsigned newTexture)
{
    const unsigned previousTexture = std::exchange(texture, newTexture);
    if (previousTexture != newTexture)
        RequestFrame();
    const TextureInfo info = InspectTexture(texture);
    const bool canShow = info.target == GL_TEXTURE_2D && InternalFormatChannelCount(info.internalFormat) > 0;
    textureWidth = canShow ? info.width : 0;
    textureHeight = canShow ? info.height : 0;
}

// Unless keepBounds is set, the control gets the proportions of its texture, so newHeight is ignored.
void EyeViewerControl::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    const int pictureWidth = textureWidth,
              pictureHeight = textureHeight;   // read once: the main thread may change them
    const bool hasPicture = pictureWidth > 0 && pictureHeight > 0;
    if (!keepBounds && hasPicture) {
        newWidth = std::min(newWidth, pictureWidth);
        newHeight = newWidth * pictureHeight / pictureWidth;
    }
    Control::SetBounds(newTop, newLeft, newWidth, newHeight);
}

// Draws the texture from the control's top left corner, as large as fits.
void EyeViewerControl::Draw()
{
    if (textureWidth == 0 || textureHeight == 0)
        return;
    const glm::dvec2 size = FitSize(glm::dvec2(textureWidth, textureHeight), glm::dvec2(width, height));
    constexpr bool blended = true;
    const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
    PrepareToDrawTexture(blended);
    glActiveTexture(GL_TEXTURE0);
    glEnable(GL_TEXTURE_2D);
    glBindTexture(GL_TEXTURE_2D, texture);
    DrawTexturedQuad(0, 1, 0, 1, 0, size.x, 0, size.y);
    glBindTexture(GL_TEXTURE_2D, 0);
}

}
