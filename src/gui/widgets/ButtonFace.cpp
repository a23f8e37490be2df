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

// Draws two lines that meet in a corner.
static void DrawCorner(const Color& color, int startX, int startY, int cornerX, int cornerY, int endX, int endY)
{
    SetGuiColor(color);
    glBegin(GL_LINE_STRIP);
    glVertex2i(startX, startY);
    glVertex2i(cornerX, cornerY);
    glVertex2i(endX, endY);
    glEnd();
}

// Light falls from the top left. So a raised button has its shadow, which is two pixels wide, at the bottom right, and
// a pressed one at the top left.
void DrawButtonFace(const Control& button, ButtonFace face)
{
    constexpr Color raisedFill{51, 51, 51}, sunkenFill{86, 86, 86}, light{153, 153, 153}, shadow{10, 10, 10};
    const bool isSunken = face == ButtonFace::Sunken;
    const int right = button.width, bottom = button.height;

    const Color enabledFill = isSunken ? sunkenFill : raisedFill;
    SetGuiColor(button.disabled ? Color::DarkGrey : enabledFill);
    FillBox(0, 0, right, bottom);

    glLineWidth(1);
    if (isSunken) {
        DrawCorner(light, 0, bottom, right, bottom, right, 0);
        DrawCorner(shadow, right, 0, 0, 0, 0, bottom);
        DrawCorner(shadow, right - 1, 1, 1, 1, 1, bottom - 1);
    } else {
        DrawCorner(light, right, 0, 0, 0, 0, bottom);
        DrawCorner(shadow, 0, bottom, right, bottom, right, 0);
        DrawCorner(shadow, 1, bottom - 1, right - 1, bottom - 1, right - 1, 1);
    }
}

// `placement.textAlign` should contain one bit for each axis. An axis without a bit begins at 0.
void DrawButtonText(const Control& button, const TextPlacement& placement, const Color& color)
{
    const String text = button.GetText();
    if (text.empty() || !GuiFont)
        return;
    const int textWidth = GuiFont->GetTextWidth(text), lineHeight = GuiFont->GetLineHeight();
    const int align = placement.textAlign;

    int x = 0;
    if (align & AlignLeft)
        x = placement.marginLeft;
    else if (align & AlignRight)
        x = button.width - placement.marginRight - textWidth;
    else if (align & AlignCentre)
        x = button.width / 2 - textWidth / 2;

    int y = 0;
    if (align & AlignTop)
        y = placement.marginTop;
    else if (align & AlignBottom)
        y = button.height - lineHeight - placement.marginBottom;
    else if (align & AlignMiddle)
        y = button.height / 2 - lineHeight / 2;

    GuiFont->DrawText(color, x, y, text);
}

// Gives the button this size. If width or height is 0, the button becomes large enough for the picture and, below it,
// its text.
void FitButtonToPicture(Control& button, TextPlacement& placement, const GLTexture& picture, int width, int height)
{
    constexpr int gapsAroundText = 6;
    const String text = button.GetText();
    const int textWidth = GuiMetrics().GetTextWidth(text) + placement.marginLeft + placement.marginRight;
    const int textHeight = text.empty() ? 0 : GuiMetrics().GetLineHeight() + gapsAroundText;
    const int neededWidth = std::max(picture.Width(), textWidth), neededHeight = picture.Height() + textHeight;

    button.width = std::max(width != 0 ? width : neededWidth, 0);
    button.height = std::max(height != 0 ? height : neededHeight, 0);
    if (!text.empty())
        placement.textAlign = AlignCentre | AlignBottom;
}

// Stretches the picture over a button without text. Otherwise the picture keeps its size, and is above the text. Its
// left edge depends on `centredWidth` instead of its own width, so that it stays there when the button is pressed and
// shows another picture.
void DrawButtonPicture(const Control& button, const TextPlacement& placement, GLTexture& picture, int centredWidth)
{
    if (button.GetText().empty()) {
        picture.Draw(0, 0, button.width, button.height, Settings::GuiOpacity);
        return;
    }
    const int left = button.width / 2 - centredWidth / 2;
    picture.Draw(left, placement.marginTop, picture.Width(), picture.Height(), Settings::GuiOpacity);
}

}
