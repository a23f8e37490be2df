#include "gui/widgets/CheckBox.h"

#include "foundation/Settings.h"
#include "gl/text/TextMetrics.h"
#include "gl/textures/GLTexture.h"
#include "gui/Drawing.h"
#include "gui/widgets/Menu.h"
#include "gui/widgets/WidgetPictures.h"

#include <GL/glew.h>

namespace osmara {

static constexpr int SquareSize = 12;   // of a box without pictures

// If `value` is null, the box has a value of its own. With `pictureStyle`, the box is a picture with a border;
// otherwise it is a small square, whose border is that of the control.
CheckBox::CheckBox(String name, int top, int left, Relaxed<bool>* value, bool inverted, bool pictureStyle)
    : Control(std::move(name), top, left, SquareSize, SquareSize), pictureStyle(pictureStyle),
      onPicture(GetResourceTexture(WidgetPicture::CheckedBox)),
      offPicture(GetResourceTexture(WidgetPicture::UncheckedBox))
{
    Bind(value, inverted);
    drawBorder = !pictureStyle;
    constexpr int pixelsLargerThanText = 4;
    if (pictureStyle)
        width = height = GuiMetrics().GetLineHeight() + pixelsLargerThanText;
}

// From now on, the box shows and changes this value. Null stands for the box's own value, which is never inverted.
void CheckBox::Bind(Relaxed<bool>* value, bool invert)
{
    bound = value ? value : &ownValue;
    inverted = value && invert;
}

bool CheckBox::GetState() const
{
    return Value() != inverted;
}

void CheckBox::ChangeValue(bool value, bool notify)
{
    SetValue(value);
    if (notify)
        SendSignals(value);
}

// The value decides whether `switchedOn` or `switchedOff` is sent, but the signals contain what the box shows. So if
// the user ticks an inverted box, its value becomes false, and it sends `switchedOff` with true.
void CheckBox::SendSignals(bool value)
{
    const auto self = SharedFromThisAs<CheckBox>();
    const bool shownState = value != inverted;
    changed(self, shownState);
    if (value)
        switchedOn(self, shownState);
    else
        switchedOff(self, shownState);
}

void CheckBox::Check(bool notify)
{
    ChangeValue(true, notify);
}

void CheckBox::Uncheck(bool notify)
{
    ChangeValue(false, notify);
}

void CheckBox::SetText(String newText)
{
    StoreText(std::move(newText));
}

void CheckBox::SetTextColor(Color color)
{
    textColor = color;
}

// Ignores the size, because layouts move check boxes, but don't resize them.
void CheckBox::SetBounds(int newTop, int newLeft, int, int)
{
    SetTop(newTop);
    SetLeft(newLeft);
}

static void DrawDiagonalCross(const Color& color, int width, int height)
{
    constexpr int margin = 3;
    SetGuiColor(color);
    glLineWidth(1.5f);
    glBegin(GL_LINES);
    glVertex2i(margin, margin);
    glVertex2i(width - margin, height - margin);
    glVertex2i(width - margin, margin);
    glVertex2i(margin, height - margin);
    glEnd();
}

// Draws a picture, or only a cross: the square around it is the border of the control. While the mouse button is held
// over the box, it looks checked.
void CheckBox::Draw()
{
    const bool looksChecked = GetState() || LooksPressed(*this);
    if (pictureStyle) {
        GLTexture* const picture = looksChecked ? onPicture : offPicture;
        picture->Draw(0, 0, width, height, Settings::GuiOpacity);
    } else if (looksChecked) {
        DrawDiagonalCross(textColor, width, height);
    }
}

void CheckBox::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || disabled)
        return;
    SetKeyboardFocus(nullptr);   // ends typing in a text box
    constexpr bool notify = true;
    ChangeValue(!Value(), notify);
    event.handled = true;
}

// Unlike a button, the box also handles the click if it has no context menu, so that the parent doesn't get it.
void CheckBox::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || contextMenuDisabled)
        return;
    constexpr bool raise = true;
    if (contextMenu)
        contextMenu->Show(raise);
    event.handled = true;
}

// --- Toggle buttons

static constexpr Relaxed<bool>* NoBoundValue = nullptr;
static constexpr bool NotInverted = false, InPictureStyle = true;   // a check box in this style has no border

// Unlike a Button, this keeps its size, however long the text is.
ToggleButton::ToggleButton(String name, int top, int left, String text)
    : CheckBox(std::move(name), top, left, NoBoundValue, NotInverted, InPictureStyle)
{
    width = ButtonWidthInLines * GuiMetrics().GetLineHeight();
    height = GuiMetrics().GetLineHeight();
    StoreText(std::move(text));
}

// Looks like a Button, but stays pressed while its value is set, and then has a green text.
void ToggleButton::Draw()
{
    const bool isOn = GetState();
    if (isOn || LooksPressed(*this))
        DrawSunken();
    else
        DrawRaised();

    Color color = textColor;
    if (IsMouseOver())
        color = hoverBorderColor;
    else if (disabled)
        color = Color::Grey;
    else if (isOn)
        color = Color::Green;
    const TextPlacement& placement = *this;   // a base class, like Control
    DrawButtonText(*this, placement, color);
}

void ToggleButton::DrawRaised()
{
    DrawButtonFace(*this, ButtonFace::Raised);
}

void ToggleButton::DrawSunken()
{
    DrawButtonFace(*this, ButtonFace::Sunken);
}

// If width or height is 0, the button becomes large enough for the picture and the text.
PictureToggleButton::PictureToggleButton(String name, int top, int left, int newWidth, int newHeight, int pictureId,
                                         int pressedPictureId, String newText)
    : ToggleButton(std::move(name), top, left, newText), framed(!newText.empty()),
      picture(GetResourceTexture(pictureId)), pressedPicture(GetResourceTexture(pressedPictureId))
{
    TextPlacement& placement = *this;   // a base class, like Control
    FitButtonToPicture(*this, placement, *picture, newWidth, newHeight);
}

// Draws the button face only if there is one, and the picture in front of it.
void PictureToggleButton::Draw()
{
    if (framed)
        ToggleButton::Draw();
    const TextPlacement& placement = *this;   // a base class, like Control
    const bool looksPressed = GetState() || LooksPressed(*this);
    GLTexture& shownPicture = looksPressed ? *pressedPicture : *picture;
    const int centredWidth = pressedPicture->Width();   // for both pictures, so that their left edges are the same
    DrawButtonPicture(*this, placement, shownPicture, centredWidth);
}

}
