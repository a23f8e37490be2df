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

// Shows nothing if `newTexture` is 0, or not a 2D texture with colours. Main thread.
void EyeViewerControl::SetTexture(unsigned newTexture)
{
    const unsigned previousTexture = std::exchange(texture, newTexture);
    if (previousTexture != newTexture)
        RequestFrame();
    const TextureInfo info = InspectTexture(texture);
    const bool hasColours = InternalFormatChannelCount(info.internalFormat) > 0;
    const bool canShow = info.target == GL_TEXTURE_2D && hasColours;
    textureWidth = canShow ? info.width : 0;
    textureHeight = canShow ? info.height : 0;
}

// Returns a size with the picture's proportions, at most as wide as the picture.
static glm::ivec2 FitToPicture(const glm::ivec2& picture, int maxWidth)
{
    const int width = std::min(maxWidth, picture.x);
    return {width, width * picture.y / picture.x};
}

// Unless keepBounds is set, the control gets the proportions of its texture, and newHeight has no effect.
void EyeViewerControl::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    const glm::ivec2 picture{int(textureWidth), int(textureHeight)};   // a copy: the main thread may change them
    const bool hasPicture = picture.x > 0 && picture.y > 0;
    const bool hasPictureProportions = !keepBounds && hasPicture;
    const glm::ivec2 size = hasPictureProportions ? FitToPicture(picture, newWidth) : glm::ivec2(newWidth, newHeight);
    Control::SetBounds(newTop, newLeft, size.x, size.y);
}

// Draws the texture from the control's top left corner, as large as fits.
void EyeViewerControl::Draw()
{
    const bool hasPicture = textureWidth != 0 && textureHeight != 0;
    if (!hasPicture)
        return;
    const glm::dvec2 size = FitSize(glm::dvec2(textureWidth, textureHeight), glm::dvec2(width, height));
    constexpr bool blended = true;
    constexpr double textureStart = 0, textureEnd = 1, leftEdge = 0, topEdge = 0;
    const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
    PrepareToDrawTexture(blended);
    glActiveTexture(GL_TEXTURE0);
    glEnable(GL_TEXTURE_2D);
    glBindTexture(GL_TEXTURE_2D, texture);
    DrawTexturedQuad(textureStart, textureEnd, textureStart, textureEnd, leftEdge, size.x, topEdge, size.y);
    glBindTexture(GL_TEXTURE_2D, 0);
}

}
