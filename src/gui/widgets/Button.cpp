#include "gui/widgets/Button.h"

#include "gl/text/TextMetrics.h"
#include "gl/textures/GLTexture.h"
#include "gui/Drawing.h"
#include "gui/widgets/Menu.h"

#include <algorithm>

namespace osmara {

Button::Button(String name, int top, int left, String text)
    : Control(std::move(name), top, left, 4 * GuiMetrics().GetLineHeight(), GuiMetrics().GetLineHeight())
{
    Button::SetText(std::move(text));
}

void Button::SetText(String newText)
{
    const int textWidth = GuiMetrics().GetTextWidth(newText), lineHeight = GuiMetrics().GetLineHeight();
    StoreText(std::move(newText));
    if (GetWidth() < textWidth + lineHeight / 2)
        SetWidth(textWidth + lineHeight);
}

void Button::SetMargins(int newTop, int newLeft, int newRight, int newBottom)
{
    marginTop = newTop;
    marginLeft = newLeft;
    marginRight = newRight;
    marginBottom = newBottom;
}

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
    DrawButtonText(*this, *this, IsMouseOver() ? hoverBorderColor : disabled ? Color::Grey : Color(textColor));
}

void Button::DrawRaised()
{
    DrawButtonFace(*this, false);
}

void Button::DrawSunken()
{
    DrawButtonFace(*this, true);
}

void Button::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || disabled)
        return;
    SetKeyboardFocus(nullptr);
    clicked(SharedFromThisAs<Button>());
    event.handled = true;
}

void Button::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || !contextMenu || contextMenuDisabled)
        return;
    contextMenu->Show(true);
    event.handled = true;
}

// --- Arrows

UpButton::UpButton(String name, int top, int left, int width, int height)
    : UpButton(std::move(name), top, left, width, height, 124)
{
}

UpButton::UpButton(String name, int top, int left, int newWidth, int newHeight, int pictureId)
    : Button(std::move(name), top, left, ""), picture(GetResourceTexture(pictureId))
{
    width = std::max(newWidth ? newWidth : picture->Width(), 0);
    height = std::max(newHeight ? newHeight : picture->Height(), 0);
}

DownButton::DownButton(String name, int top, int left, int width, int height)
    : UpButton(std::move(name), top, left, width, height, 125)
{
}

void UpButton::Draw()
{
    SetGuiColor(Color::White);
    DrawPicture(*picture, 0, 0, width, height, Mirror::Horizontally);
}

// --- Pictures

PictureButton::PictureButton(String name, int top, int left, int newWidth, int newHeight, int pictureId,
                             int pressedPictureId, String newText)
    : Button(std::move(name), top, left, newText), framed(!newText.empty()), picture(GetResourceTexture(pictureId)),
      pressedPicture(GetResourceTexture(pressedPictureId))
{
    SizeForPicture(*this, *this, *picture, newWidth, newHeight);
}

void PictureButton::Draw()
{
    if (framed)
        Button::Draw();
    DrawButtonPicture(*this, *this, LooksPressed(*this) ? *pressedPicture : *picture, pressedPicture->Width());
}

DragButton::DragButton(String name, int top, int left, int width, int height, int pictureId, int pressedPictureId)
    : PictureButton(std::move(name), top, left, width, height, pictureId, pressedPictureId, "")
{
}

void DragButton::Report(DragSignal& signal, MouseEventArgs& event)
{
    if (event.handled || !IsMouseOver())
        return;
    signal(SharedFromThisAs<DragButton>(), event);
    event.handled = true;
}

void DragButton::OnLeftClick(MouseEventArgs& event)
{
    Report(leftClicked, event);
}

void DragButton::OnRightClick(MouseEventArgs& event)
{
    Report(rightClicked, event);
}

void DragButton::OnLeftDrag(MouseEventArgs& event)
{
    Report(dragged, event);
}

}
