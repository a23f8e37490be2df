#include "gui/Drawing.h"

#include "foundation/Settings.h"
#include "gl/GLScopes.h"
#include "gl/text/Font.h"
#include "gl/textures/GLTexture.h"

#include <GL/glew.h>

#include <algorithm>
#include <cmath>

namespace osmara {

const TextMetrics& GuiMetrics()
{
    static const TextMetrics nothing;
    return GuiFont ? *GuiFont : nothing;
}

void SetGuiColor(const Color& color)
{
    glColor4ub(color.r, color.g, color.b, Settings::GuiOpacity);
}

Color ReadableColor(const Color& color)
{
    // How bright the eye finds each channel at its height. The ground has 0.03.
    constexpr double red = 0.21, green = 0.72, blue = 0.07, least = 0.15, gamma = 2.2;
    const auto brightness = [](int channel, double share) { return share * std::pow(channel / 255.0, gamma); };
    const double own = brightness(color.r, red) + brightness(color.g, green) + brightness(color.b, blue);
    if (own >= least)
        return color;
    const int highest = std::max({color.r, color.g, color.b});
    if (highest == 0)
        return {Color::Grey.r, Color::Grey.g, Color::Grey.b, color.a};

    // The same hue as bright as needed. For a blue that is not enough: it turns to the side of green, since the other
    // side is that of the marked names.
    const double factor = std::min(std::pow(least / own, 1 / gamma), 255.0 / highest);
    Color lighter = ScaleColor(color, factor);
    const double missing = least - brightness(lighter.r, red) - brightness(lighter.b, blue);
    const double needed = 255 * std::pow(std::max(missing, 0.0) / green, 1 / gamma);
    lighter.g = static_cast<uint8_t>(std::max<double>(lighter.g, needed));
    return lighter;
}

void FillBox(double left, double top, double right, double bottom)
{
    glBegin(GL_QUADS);
    glVertex2d(left, top);
    glVertex2d(left, bottom);
    glVertex2d(right, bottom);
    glVertex2d(right, top);
    glEnd();
}

void DrawOutline(int width, int height)
{
    glLineWidth(1);
    glBegin(GL_LINE_STRIP);
    glVertex2i(1, 0);
    glVertex2i(1, height - 1);
    glVertex2i(width, height - 1);
    glVertex2i(width, 0);
    glVertex2i(1, 0);
    glEnd();
}

void DrawPicture(GLTexture& picture, double left, double top, double right, double bottom, Mirror mirror)
{
    if (!picture.Texture())
        return;   // it would become a white box
    const int leftS = mirror == Mirror::Horizontally, rightS = 1 - leftS;
    const int bottomT = mirror == Mirror::Vertically, topT = 1 - bottomT;   // the first stored row is the lowest
    const Texturing2D texturing;
    picture.Bind(0);
    glBegin(GL_QUADS);
    glTexCoord2i(leftS, topT);
    glVertex2d(left, top);
    glTexCoord2i(leftS, bottomT);
    glVertex2d(left, bottom);
    glTexCoord2i(rightS, bottomT);
    glVertex2d(right, bottom);
    glTexCoord2i(rightS, topT);
    glVertex2d(right, top);
    glEnd();
}

Unclipped::Unclipped() : stencil(glIsEnabled(GL_STENCIL_TEST)), scissor(glIsEnabled(GL_SCISSOR_TEST))
{
    glDisable(GL_STENCIL_TEST);
    glDisable(GL_SCISSOR_TEST);
}

Unclipped::~Unclipped()
{
    if (stencil)
        glEnable(GL_STENCIL_TEST);
    if (scissor)
        glEnable(GL_SCISSOR_TEST);
}

}
