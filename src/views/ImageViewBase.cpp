#include "views/ImageViewBase.h"

#include "foundation/FitSize.h"
#include "foundation/Settings.h"

namespace osmara {

ImageViewBase::ImageViewBase(String name, int top, int left, int width, int height)
    : Control(std::move(name), top, left, width, height)
{
    borderColor = Color::Black;
    texture.flip = true;   // images begin with their top row
}

void ImageViewBase::OnUpdate()
{
    if (texture.Texture() == 0)
        RenderToTexture();
}

// Draws the image in the middle of the control, as large as possible.
void ImageViewBase::Draw()
{
    FillRect(Color::Black);
    if (texture.Texture()) {
        const glm::dvec2 controlSize(width, height);
        const glm::dvec2 imageSize(texture.Width(), texture.Height() * pixelHeight);   // pixels need not be square
        const glm::dvec2 drawnSize = FitSize(imageSize, controlSize);
        const glm::dvec2 corner = (controlSize - drawnSize) * 0.5;
        texture.Draw(corner.x, corner.y, drawnSize.x, drawnSize.y, Settings::GuiOpacity);
    }
    DrawBorder(borderColor);
}

}
