#include "gui/widgets/Button.h"

#include "gl/text/TextMetrics.h"
#include "gl/textures/GLTexture.h"
#include "gui/Drawing.h"
#include "gui/widgets/Menu.h"
#include "gui/widgets/WidgetPictures.h"

#include <algorithm>

namespace osmara {

Button::Button(String name, int top, int left, String text)
    : Control(std::move(name), top, left, ButtonWidthInLines * GuiMetrics().GetLineHeight(),
              GuiMetrics().GetLineHeight())
{
    Button::SetText(std::move(text));
}

// Makes the button wider if the text needs it, but never narrower. A text that fits with half of the usual margins
// doesn't change the width.
void Button::SetText(String newText)
{
    const int textWidth = GuiMetrics().GetTextWidth(newText), lineHeight = GuiMetrics().GetLineHeight();
    StoreText(std::move(newText));
    const int usualMargins = lineHeight, minMargins = lineHeight / 2;   // on both sides together
    if (GetWidth() < textWidth + minMargins)
        SetWidth(textWidth + usualMargins);
}

void Button::SetMargins(int newTop, int newLeft, int newRight, int newBottom)
{
    marginTop = newTop;
    marginLeft = newLeft;
    marginRight = newRight;
    marginBottom = newBottom;
}

// Ignores the size, because layouts move buttons, but don't resize them.
void Button::SetBounds(int newTop, int newLeft, int, int)
{
    SetTop(newTop);
    SetLeft(newLeft);
}

void Button::Draw()
{
    if (LooksPressed(*this))
        DrawSunken();
    else
        DrawRaised();

    Color color = textColor;
    if (IsMouseOver())
        color = hoverBorderColor;
    else if (disabled)
        color = Color::Grey;
    const TextPlacement& placement = *this;
    DrawButtonText(*this, placement, color);
}

void Button::DrawRaised()
{
    DrawButtonFace(*this, ButtonFace::Raised);
}

void Button::DrawSunken()
{
    DrawButtonFace(*this, ButtonFace::Sunken);
}

// Called when the left button is released over this control.
void Button::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || disabled)
        return;
    SetKeyboardFocus(nullptr);   // ends typing in a text box
    clicked(SharedFromThisAs<Button>());
    event.handled = true;
}

// Without a context menu, the event stays unhandled, so that the parent gets it.
void Button::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || !contextMenu || contextMenuDisabled)
        return;
    constexpr bool raise = true;
    contextMenu->Show(raise);
    event.handled = true;
}

// --- Arrows

UpButton::UpButton(String name, int top, int left, int width, int height)
    : UpButton(std::move(name), top, left, width, height, WidgetPicture::UpArrow)
{
}

// If width or height is 0, that of the picture is used.
UpButton::UpButton(String name, int top, int left, int newWidth, int newHeight, int pictureId)
    : Button(std::move(name), top, left, ""), picture(GetResourceTexture(pictureId))
{
    width = std::max(newWidth != 0 ? newWidth : picture->Width(), 0);
    height = std::max(newHeight != 0 ? newHeight : picture->Height(), 0);
}

DownButton::DownButton(String name, int top, int left, int width, int height)
    : UpButton(std::move(name), top, left, width, height, WidgetPicture::DownArrow)
{
}

void UpButton::Draw()
{
    SetGuiColor(Color::White);
    DrawPicture(*picture, 0, 0, width, height, Mirror::Horizontally);
}

// --- Pictures

// If width or height is 0, the button becomes large enough for the picture and the text.
PictureButton::PictureButton(String name, int top, int left, int newWidth, int newHeight, int pictureId,
                             int pressedPictureId, String newText)
    : Button(std::move(name), top, left, newText), framed(!newText.empty()), picture(GetResourceTexture(pictureId)),
      pressedPicture(GetResourceTexture(pressedPictureId))
{
    TextPlacement& placement = *this;   // a base class, like Control
    FitButtonToPicture(*this, placement, *picture, newWidth, newHeight);
}

// Draws the button face only if there is one, and the picture in front of it.
void PictureButton::Draw()
{
    if (framed)
        Button::Draw();
    const TextPlacement& placement = *this;   // a base class, like Control
    GLTexture& shownPicture = LooksPressed(*this) ? *pressedPicture : *picture;
    const int centredWidth = pressedPicture->Width();   // for both pictures, so that their left edges are the same
    DrawButtonPicture(*this, placement, shownPicture, centredWidth);
}

DragButton::DragButton(String name, int top, int left, int width, int height, int pictureId, int pressedPictureId)
    : PictureButton(std::move(name), top, left, width, height, pictureId, pressedPictureId, "")
{
}

// Sends the signal, unless another control has handled the event. During a drag, the button where it began remains the
// hovered one, wherever the pointer is.
void DragButton::SendIfHovered(DragSignal& signal, MouseEventArgs& event)
{
    if (event.handled || !IsMouseOver())
        return;
    signal(SharedFromThisAs<DragButton>(), event);
    event.handled = true;
}

void DragButton::OnLeftClick(MouseEventArgs& event)
{
    SendIfHovered(leftClicked, event);
}

void DragButton::OnRightClick(MouseEventArgs& event)
{
    SendIfHovered(rightClicked, event);
}

void DragButton::OnLeftDrag(MouseEventArgs& event)
{
    SendIfHovered(dragged, event);
}

}
