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
        return;   // without a texture, OpenGL would draw a white box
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
