#include "gui/widgets/ButtonFace.h"

#include "foundation/Settings.h"
#include "gl/text/Font.h"
#include "gui/Control.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"

#include <GL/glew.h>
#include <algorithm>
#include <glm/vec2.hpp>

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

// Draws the upper and the left edge of a box, `inset` pixels inside it.
static void DrawTopLeftEdges(const Color& color, int width, int height, int inset)
{
    const int left = inset, top = inset, right = width - inset, bottom = height - inset;
    DrawCorner(color, right, top, left, top, left, bottom);
}

// Draws the lower and the right edge of a box, `inset` pixels inside it.
static void DrawBottomRightEdges(const Color& color, int width, int height, int inset)
{
    const int left = inset, top = inset, right = width - inset, bottom = height - inset;
    DrawCorner(color, left, bottom, right, bottom, right, top);
}

// Light falls from the top left. So a raised button has its shadow, which is two pixels wide, at the bottom right, and
// a pressed one at the top left.
void DrawButtonFace(const Control& button, ButtonFace face)
{
    constexpr Color raisedFill{51, 51, 51}, sunkenFill{86, 86, 86}, light{153, 153, 153}, shadow{10, 10, 10};
    const bool isSunken = face == ButtonFace::Sunken;
    const int width = button.width, height = button.height;

    const Color enabledFill = isSunken ? sunkenFill : raisedFill;
    SetGuiColor(button.disabled ? Color::DarkGrey : enabledFill);
    FillBox(0, 0, width, height);

    glLineWidth(1);
    if (isSunken) {
        DrawBottomRightEdges(light, width, height, 0);
        DrawTopLeftEdges(shadow, width, height, 0);
        DrawTopLeftEdges(shadow, width, height, 1);
    } else {
        DrawTopLeftEdges(light, width, height, 0);
        DrawBottomRightEdges(shadow, width, height, 0);
        DrawBottomRightEdges(shadow, width, height, 1);
    }
}

// Returns where a text of this width begins, from the left edge of the button. `align` consists of bits of TextAlign.
// Without one for the left, the right or the centre, the result is 0.
static int FindTextX(int align, const TextPlacement& placement, int buttonWidth, int textWidth)
{
    if (align & AlignLeft)
        return placement.marginLeft;
    if (align & AlignRight)
        return buttonWidth - placement.marginRight - textWidth;
    if (align & AlignCentre)
        return buttonWidth / 2 - textWidth / 2;
    return 0;
}

// Returns where a text line begins, from the upper edge of the button. Without a bit of `align` for the top, the bottom
// or the middle, the result is 0.
static int FindTextY(int align, const TextPlacement& placement, int buttonHeight, int lineHeight)
{
    if (align & AlignTop)
        return placement.marginTop;
    if (align & AlignBottom)
        return buttonHeight - lineHeight - placement.marginBottom;
    if (align & AlignMiddle)
        return buttonHeight / 2 - lineHeight / 2;
    return 0;
}

void DrawButtonText(const Control& button, const TextPlacement& placement, const Color& color)
{
    const String text = button.GetText();
    if (text.empty() || !GuiFont)
        return;
    const int align = placement.textAlign;
    const int x = FindTextX(align, placement, button.width, GuiFont->GetTextWidth(text));
    const int y = FindTextY(align, placement, button.height, GuiFont->GetLineHeight());
    GuiFont->DrawText(color, x, y, text);
}

// Returns the size of a button that is just large enough for the picture and the text below it.
static glm::ivec2 FindNeededSize(const String& text, const TextPlacement& placement, const GLTexture& picture)
{
    const int textWidth = GuiMetrics().GetTextWidth(text) + placement.marginLeft + placement.marginRight;
    constexpr int verticalGaps = 6;   // above the picture, between the two and below the text: two pixels each
    const int textHeight = text.empty() ? 0 : GuiMetrics().GetLineHeight() + verticalGaps;
    return {std::max(picture.Width(), textWidth), picture.Height() + textHeight};
}

// Gives the button this size, and places its text below the picture. If width or height is 0, the button becomes as
// large as necessary in that direction.
void FitButtonToPicture(Control& button, TextPlacement& placement, const GLTexture& picture, int width, int height)
{
    const String text = button.GetText();
    const glm::ivec2 neededSize = FindNeededSize(text, placement, picture);
    button.width = std::max(width != 0 ? width : neededSize.x, 0);
    button.height = std::max(height != 0 ? height : neededSize.y, 0);
    if (!text.empty())
        placement.textAlign = AlignCentre | AlignBottom;
}

// Stretches the picture over a button without text. Otherwise the picture keeps its size, and is above the text. A
// button has two pictures, which may have different widths. `centredWidth` is the same for both, so that the left edge
// doesn't move when the button is pressed.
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
