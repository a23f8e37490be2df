#include "views/ImageViewBase.h"

#include "foundation/FitSize.h"
#include "foundation/Settings.h"

namespace osmara {

ImageViewBase::ImageViewBase(String name, int top, int left, int width, int height)
    : Control(std::move(name), top, left, width, height)
{
    borderColor = Color::Black;
    texture.flip = true;
}

void ImageViewBase::OnUpdate()
{
    if (texture.Texture() == 0)
        RenderToTexture();
}

void ImageViewBase::Draw()
{
    FillRect(Color::Black);
    if (texture.Texture()) {
        const glm::dvec2 room(width, height);
        const glm::dvec2 size = FitSize({texture.Width(), texture.Height() * pixelHeight}, room);
        const glm::dvec2 corner = (room - size) * 0.5;
        texture.Draw(corner.x, corner.y, size.x, size.y, Settings::GuiOpacity);
    }
    DrawBorder(borderColor);
}

}
