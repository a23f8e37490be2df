#include "gui/widgets/DropDownBox.h"

#include "foundation/Settings.h"
#include "gl/GLScopes.h"
#include "gl/text/Font.h"
#include "gl/textures/GLTexture.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"
#include "gui/widgets/ButtonFace.h"

#include <GL/glew.h>
#include <algorithm>

namespace osmara {

DropDownBox::DropDownBox(String name, int top, int left, int width)
    : Control(std::move(name), top, left, width, GuiMetrics().GetLineHeight()), background(GetResourceTexture(132)),
      arrow(GetResourceTexture(125))
{
}

// --- Entries

void DropDownBox::Clear()
{
    MutexLock guard(textLock);
    notifiedValue = "";
    items.clear();
    selected = -1;
    open = false;
}

void DropDownBox::AddItem(const DropDownItem& item)
{
    MutexLock guard(textLock);
    if (!item.text.empty())
        items.push_back(item);
}

void DropDownBox::AddItem(String itemText)
{
    AddItem(DropDownItem{itemText, itemText, "", 0});
}

void DropDownBox::AddUniqueItem(const DropDownItem& item)
{
    MutexLock guard(textLock);
    if (Find(&DropDownItem::text, item.text) < 0)
        AddItem(item);
}

int DropDownBox::GetItemCount() const
{
    MutexLock guard(textLock);
    return static_cast<int>(items.size());
}

int DropDownBox::Find(Field field, const String& wanted) const
{
    const auto found =
        std::find_if(items.begin(), items.end(), [&](const auto& item) { return item.*field == wanted; });
    return found == items.end() ? -1 : static_cast<int>(found - items.begin());
}

void DropDownBox::Sort(Field field)
{
    MutexLock guard(textLock);
    std::stable_sort(items.begin(), items.end(),
                     [&](const auto& a, const auto& b) { return (a.*field).ToLower() < (b.*field).ToLower(); });
}

void DropDownBox::SortByText()
{
    Sort(&DropDownItem::text);
}
void DropDownBox::SortByValue()
{
    Sort(&DropDownItem::value);
}

void DropDownBox::FitWidthToItems()
{
    MutexLock guard(textLock);
    int widest = 0;
    for (const DropDownItem& item : items)
        widest = std::max(widest, GuiMetrics().GetTextWidth(item.text));
    width = widest + 4;
}

// --- Selection

const DropDownItem* DropDownBox::ItemAt(int index) const
{
    return index >= 0 && index < static_cast<int>(items.size()) ? &items[index] : nullptr;
}

String DropDownBox::GetSelectedText() const
{
    MutexLock guard(textLock);
    const DropDownItem* item = ItemAt(selected);
    return item ? item->text : "";
}

String DropDownBox::GetSelectedValue() const
{
    MutexLock guard(textLock);
    const DropDownItem* item = ItemAt(selected);
    return item ? item->value : "";
}

void DropDownBox::Notify()
{
    const String value = GetSelectedValue();
    {
        MutexLock guard(textLock);
        if (value == notifiedValue)
            return;
        notifiedValue = value;
    }
    changed(SharedFromThisAs<DropDownBox>(), value);
}

void DropDownBox::SelectFirst(bool notify)
{
    {
        MutexLock guard(textLock);
        if (!items.empty())
            selected = 0;
    }
    if (notify)
        Notify();
}

void DropDownBox::SelectByText(String itemText, bool notify)
{
    bool found;
    {
        MutexLock guard(textLock);
        selected = Find(&DropDownItem::text, itemText);
        found = selected >= 0;
    }
    if (found && notify)
        Notify();
}

void DropDownBox::SelectByValue(String value, bool notify)
{
    bool found;
    {
        MutexLock guard(textLock);
        selected = Find(&DropDownItem::value, value);
        found = selected >= 0;
    }
    if (found && notify)
        Notify();
}

void DropDownBox::TrySelectByValue(String value, bool notify)
{
    {
        MutexLock guard(textLock);
        const int found = Find(&DropDownItem::value, value);
        if (found >= 0)
            selected = found;
    }
    if (notify)
        Notify();
}

// --- Position and size

void DropDownBox::SetBounds(int newTop, int newLeft, int newWidth, int)
{
    SetTop(newTop);
    SetLeft(newLeft);
    SetWidth(newWidth);
}

int DropDownBox::GetHeight() const
{
    return height + (open ? GetItemCount() * GuiMetrics().GetLineHeight() : 0);
}

bool DropDownBox::HitTest(const MouseEventArgs& event) const
{
    return !disabled && !hidden && (open || Control::HitTest(event));
}

// --- Mouse

int DropDownBox::RowAt(const MouseEventArgs& event) const
{
    const int row = static_cast<int>((event.y - top) / GuiMetrics().GetLineHeight()) - 1;
    return ItemAt(row) ? row : -1;
}

bool DropDownBox::HandlesEvent(const MouseEventArgs& event) const
{
    return !disabled && !event.handled && (IsMouseOver() || HitTest(event));
}

void DropDownBox::OnMouseMove(MouseEventArgs& event)
{
    if (!HandlesEvent(event))
        return;
    MutexLock guard(textLock);
    if (open)
        hovered = RowAt(event);
    event.handled = true;
}

void DropDownBox::OnLeftClick(MouseEventArgs& event)
{
    if (!HandlesEvent(event))
        return;
    SetKeyboardFocus(nullptr);
    bool closed = false;
    {
        MutexLock guard(textLock);
        closed = open;
        open = !open && !items.empty();
        selected = closed ? RowAt(event) : open ? -1 : selected;
        if (closed && items.size() == 1)
            selected = 0;
        hovered = -1;
    }
    event.handled = true;
    if (closed)
        changed(SharedFromThisAs<DropDownBox>(), GetSelectedValue());
    else if (open)
        RaiseOpenList(shared_from_this());
}

// --- Drawing

String DropDownBox::GetTooltip() const
{
    MutexLock guard(textLock);
    if (!open)
        return Control::GetTooltip();
    const DropDownItem* item = ItemAt(hovered);
    return item ? item->tooltip : "";
}

void DropDownBox::Draw()
{
    MutexLock guard(textLock);
    if (disabled || items.empty())
        FillRect(Color::DarkGrey);
    else
        DrawTexture(background->Texture());
    {
        GLAttribScope clip;
        clip.BeginStencilClip(width, GetHeight());   // this height includes the open list
        const int arrowWidth = arrow->Width() / 2, arrowHeight = arrow->Height() / 2;
        const int arrowLeft = width - arrowWidth - 2;
        const DropDownItem* item = ItemAt(selected);
        if (item && GuiFont)
            GuiFont->DrawText(disabled ? Color::Grey : Color::White, 2, 0, GuiFont->FitText(item->text, arrowLeft - 4));
        arrow->Draw(arrowLeft, height / (LooksPressed(*this) ? 2 : 3), arrowWidth, arrowHeight, Settings::GuiOpacity);
        if (open)
            DrawList();
    }
    DrawBorder(DefaultBorderColor);
}

void DropDownBox::DrawList()
{
    const int lineHeight = GuiMetrics().GetLineHeight(), bottom = GetHeight() - 1;
    SetGuiColor(Color::White);
    DrawPicture(*background, 1, lineHeight + 1, width - 1, bottom);

    SetGuiColor(IsMouseOver() ? hoverBorderColor : DefaultBorderColor);
    const PushedMatrix matrix;
    glTranslated(0, lineHeight, 0);
    DrawOutline(width, bottom - lineHeight);
    if (GuiFont)
        for (int i = 0; i < static_cast<int>(items.size()); ++i)
            GuiFont->DrawText(i == hovered ? Color(hoverBorderColor) : Color::White, 2, i * lineHeight, items[i].text);
}

}
