#include "gui/Drawing.h"

#include "foundation/Settings.h"
#include "gl/GLScopes.h"
#include "gl/text/Font.h"
#include "gl/textures/GLTexture.h"

#include <GL/glew.h>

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

void FillBox(double left, double top, double right, double bottom)
{
    glBegin(GL_QUADS);
    glVertex2d(left, top);
    glVertex2d(left, bottom);
    glVertex2d(right, bottom);
    glVertex2d(right, top);
    glEnd();
}

// Draws the outline of a box whose top left corner is the origin. The top and the right line are exactly on the edges
// of the box, and so half of their thickness is outside. The left and the bottom line are one pixel further inside.
void DrawOutline(int width, int height)
{
    constexpr int left = 1, top = 0;
    const int right = width, bottom = height - 1;
    glLineWidth(1);
    glBegin(GL_LINE_STRIP);
    glVertex2i(left, top);
    glVertex2i(left, bottom);
    glVertex2i(right, bottom);
    glVertex2i(right, top);
    glVertex2i(left, top);
    glEnd();
}

// Stretches the picture over the box, in the current colour and coordinates.
void DrawPicture(GLTexture& picture, double left, double top, double right, double bottom, Mirror mirror)
{
    if (!picture.Texture())
        return;   // without a texture, OpenGL would draw a white box

    // Texture coordinates: s is 0 at the picture's left edge and 1 at its right edge, t is 0 at the bottom and 1 at the
    // top.
    const int leftS = mirror == Mirror::Horizontally ? 1 : 0, rightS = 1 - leftS;
    const int bottomT = mirror == Mirror::Vertically ? 1 : 0, topT = 1 - bottomT;
    const Texturing2D texturing;
    constexpr unsigned textureUnit = 0;
    picture.Bind(textureUnit);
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

Unclipped::Unclipped()
    : wasStencilEnabled(glIsEnabled(GL_STENCIL_TEST)), wasScissorEnabled(glIsEnabled(GL_SCISSOR_TEST))
{
    glDisable(GL_STENCIL_TEST);
    glDisable(GL_SCISSOR_TEST);
}

// Restores the clipping that the constructor has disabled.
Unclipped::~Unclipped()
{
    if (wasStencilEnabled)
        glEnable(GL_STENCIL_TEST);
    if (wasScissorEnabled)
        glEnable(GL_SCISSOR_TEST);
}

}
