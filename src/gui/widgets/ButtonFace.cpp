#include "gui/widgets/ButtonFace.h"

#include "foundation/Settings.h"
#include "gl/text/Font.h"
#include "gui/Control.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"

#include <GL/glew.h>
#include <algorithm>

namespace osmara {

bool LooksPressed(const Control& button)
{
    return button.IsMouseOver() && LastGuiMouseEvent().leftDown;
}

static void DrawCorner(const Color& color, int x0, int y0, int x1, int y1, int x2, int y2)
{
    SetGuiColor(color);
    glBegin(GL_LINE_STRIP);
    glVertex2i(x0, y0);
    glVertex2i(x1, y1);
    glVertex2i(x2, y2);
    glEnd();
}

void DrawButtonFace(const Control& button, bool sunken)
{
    constexpr Color raisedFace{51, 51, 51}, sunkenFace{86, 86, 86}, light{153, 153, 153}, dark{10, 10, 10};
    const int w = button.width, h = button.height;

    SetGuiColor(button.disabled ? Color::DarkGrey : sunken ? sunkenFace : raisedFace);
    FillBox(0, 0, w, h);

    // Light falls from the top left, so the shadow of a pressed button is there.
    glLineWidth(1);
    if (sunken) {
        DrawCorner(light, 0, h, w, h, w, 0);
        DrawCorner(dark, w, 0, 0, 0, 0, h);
        DrawCorner(dark, w - 1, 1, 1, 1, 1, h - 1);
    } else {
        DrawCorner(light, w, 0, 0, 0, 0, h);
        DrawCorner(dark, 0, h, w, h, w, 0);
        DrawCorner(dark, 1, h - 1, w - 1, h - 1, w - 1, 1);
    }
}

void DrawButtonText(const Control& button, const TextPlacement& placement, const Color& color)
{
    const String text = button.GetText();
    if (text.empty() || !GuiFont)
        return;
    const int textWidth = GuiFont->GetTextWidth(text), lineHeight = GuiFont->GetLineHeight();
    const int align = placement.textAlign;
    int x = 0, y = 0;
    if (align & AlignLeft)
        x = placement.marginLeft;
    else if (align & AlignRight)
        x = button.width - placement.marginRight - textWidth;
    else if (align & AlignCentre)
        x = button.width / 2 - textWidth / 2;
    if (align & AlignTop)
        y = placement.marginTop;
    else if (align & AlignBottom)
        y = button.height - lineHeight - placement.marginBottom;
    else if (align & AlignMiddle)
        y = button.height / 2 - lineHeight / 2;
    GuiFont->DrawText(color, x, y, text);
}

void SizeForPicture(Control& button, TextPlacement& placement, const GLTexture& picture, int width, int height)
{
    const String text = button.GetText();
    const int textWidth = GuiMetrics().GetTextWidth(text) + placement.marginLeft + placement.marginRight;
    const int textHeight = text.empty() ? 0 : GuiMetrics().GetLineHeight() + 6;
    button.width = std::max(width ? width : std::max(picture.Width(), textWidth), 0);
    button.height = std::max(height ? height : picture.Height() + textHeight, 0);
    if (!text.empty())
        placement.textAlign = AlignCentre | AlignBottom;
}

void DrawButtonPicture(const Control& button, const TextPlacement& placement, GLTexture& picture, int reservedWidth)
{
    if (button.GetText().empty())
        picture.Draw(0, 0, button.width, button.height, Settings::GuiOpacity);
    else
        picture.Draw(button.width / 2 - reservedWidth / 2, placement.marginTop, picture.Width(), picture.Height(),
                     Settings::GuiOpacity);
}

}
