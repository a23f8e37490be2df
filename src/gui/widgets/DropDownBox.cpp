#include "gui/widgets/DropDownBox.h"

#include "foundation/Settings.h"
#include "gl/GLScopes.h"
#include "gl/text/Font.h"
#include "gl/textures/GLTexture.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"
#include "gui/widgets/ButtonFace.h"
#include "gui/widgets/WidgetPictures.h"

#include <GL/glew.h>
#include <algorithm>

namespace osmara {

DropDownBox::DropDownBox(String name, int top, int left, int width)
    : Control(std::move(name), top, left, width, GuiMetrics().GetLineHeight()),
      background(GetResourceTexture(WidgetPicture::Background)), arrow(GetResourceTexture(WidgetPicture::DownArrow))
{
}

// --- Entries

// Sends no signal.
void DropDownBox::Clear()
{
    MutexLock guard(textLock);
    notifiedValue = "";
    items.clear();
    selectedIndex = NoItem;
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
    AddItem(DropDownItem{.text = itemText, .value = itemText});
}

// Adds the item only if there is none with the same text.
void DropDownBox::AddUniqueItem(const DropDownItem& item)
{
    MutexLock guard(textLock);   // AddItem locks it a second time, which is allowed
    if (FindIndex(&DropDownItem::text, item.text) == NoItem)
        AddItem(item);
}

int DropDownBox::GetItemCount() const
{
    MutexLock guard(textLock);
    return static_cast<int>(items.size());
}

int DropDownBox::FindIndex(Field field, const String& wanted) const
{
    const auto found =
        std::find_if(items.begin(), items.end(), [&](const auto& item) { return item.*field == wanted; });
    return found == items.end() ? NoItem : static_cast<int>(found - items.begin());
}

// Sorts by the text or the value, ignoring case. The selected index stays the same, and may then belong to another
// item.
void DropDownBox::Sort(Field field)
{
    const auto isLess = [&](const auto& a, const auto& b) { return (a.*field).ToLower() < (b.*field).ToLower(); };
    MutexLock guard(textLock);
    std::stable_sort(items.begin(), items.end(), isLess);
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
    constexpr int margins = 4;   // on both sides together
    MutexLock guard(textLock);
    int maxTextWidth = 0;
    for (const DropDownItem& item : items)
        maxTextWidth = std::max(maxTextWidth, GuiMetrics().GetTextWidth(item.text));
    width = maxTextWidth + margins;
}

// --- Selection

const DropDownItem* DropDownBox::ItemAt(int index) const
{
    return index >= 0 && index < static_cast<int>(items.size()) ? &items[index] : nullptr;
}

String DropDownBox::GetSelectedText() const
{
    MutexLock guard(textLock);
    const DropDownItem* item = ItemAt(selectedIndex);
    return item ? item->text : "";
}

String DropDownBox::GetSelectedValue() const
{
    MutexLock guard(textLock);
    const DropDownItem* item = ItemAt(selectedIndex);
    return item ? item->value : "";
}

// Sends the selected value, unless the previous call has already sent the same one.
void DropDownBox::NotifyIfValueIsNew()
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
            selectedIndex = 0;
    }
    if (notify)
        NotifyIfValueIsNew();
}

void DropDownBox::SelectByText(String itemText, bool notify)
{
    SelectBy(&DropDownItem::text, itemText, notify);
}

void DropDownBox::SelectByValue(String value, bool notify)
{
    SelectBy(&DropDownItem::value, value, notify);
}

// If there is no such item, nothing is selected afterwards, and no signal is sent.
void DropDownBox::SelectBy(Field field, const String& wanted, bool notify)
{
    bool isFound = false;
    {
        MutexLock guard(textLock);
        selectedIndex = FindIndex(field, wanted);
        isFound = selectedIndex != NoItem;
    }
    if (isFound && notify)
        NotifyIfValueIsNew();
}

// Unlike SelectByValue, this keeps the selection if there is no such item. With `notify`, the selected value is then
// sent as well, unless it was the last one that was sent.
void DropDownBox::TrySelectByValue(String value, bool notify)
{
    {
        MutexLock guard(textLock);
        const int foundIndex = FindIndex(&DropDownItem::value, value);
        if (foundIndex != NoItem)
            selectedIndex = foundIndex;
    }
    if (notify)
        NotifyIfValueIsNew();
}

// --- Position and size

// Ignores the height, which is always that of one line.
void DropDownBox::SetBounds(int newTop, int newLeft, int newWidth, int)
{
    SetTop(newTop);
    SetLeft(newLeft);
    SetWidth(newWidth);
}

// Includes the list while it is open.
int DropDownBox::GetHeight() const
{
    return height + (open ? GetItemCount() * GuiMetrics().GetLineHeight() : 0);
}

// While the list is open, the box gets every click, so that a click beside it closes the list.
bool DropDownBox::HitTest(const MouseEventArgs& event) const
{
    return !disabled && !hidden && (open || Control::HitTest(event));
}

// --- Mouse

// Returns the index of the item under the pointer. The first item is one line below the top of the box.
int DropDownBox::IndexAt(const MouseEventArgs& event) const
{
    const int lineInBox = static_cast<int>((event.y - top) / GuiMetrics().GetLineHeight());
    const int index = lineInBox - 1;
    return ItemAt(index) ? index : NoItem;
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
        hoveredIndex = IndexAt(event);
    event.handled = true;
}

// Closes the list and selects the item under the pointer, or none. A single item is selected in any case. The caller
// must hold textLock.
void DropDownBox::CloseListAndSelect(const MouseEventArgs& event)
{
    open = false;
    const bool hasOneItem = items.size() == 1;
    selectedIndex = hasOneItem ? 0 : IndexAt(event);
}

// Opens the list, unless it is empty. An open list is closed, which selects the clicked item.
DropDownBox::ListChange DropDownBox::OpenOrCloseList(const MouseEventArgs& click)
{
    MutexLock guard(textLock);
    hoveredIndex = NoItem;
    if (open) {
        CloseListAndSelect(click);
        return ListChange::Closed;
    }
    if (items.empty())
        return ListChange::None;
    open = true;
    selectedIndex = NoItem;   // the box is empty above its open list
    return ListChange::Opened;
}

// An open list gets every click. One beside it selects nothing, and the listeners are notified of that, too.
void DropDownBox::OnLeftClick(MouseEventArgs& event)
{
    if (!HandlesEvent(event))
        return;
    SetKeyboardFocus(nullptr);   // ends typing in a text box
    const ListChange change = OpenOrCloseList(event);
    event.handled = true;
    if (change == ListChange::Closed)
        changed(SharedFromThisAs<DropDownBox>(), GetSelectedValue());
    else if (change == ListChange::Opened)
        RaiseOpenList(shared_from_this());   // so that no other control covers it
}

// --- Drawing

// While the list is open, this is the tooltip of the item under the pointer.
String DropDownBox::GetTooltip() const
{
    MutexLock guard(textLock);
    if (!open)
        return Control::GetTooltip();
    const DropDownItem* item = ItemAt(hoveredIndex);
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
        GLAttribScope clip;                          // until the end of this block
        clip.BeginStencilClip(width, GetHeight());   // this height includes the open list
        DrawSelectedText();
        DrawArrow();
        if (open)
            DrawList();
    }
    DrawBorder(DefaultBorderColor);
}

// The arrow is drawn at half the size of its picture, near the right edge of the box.
int DropDownBox::ArrowLeft() const
{
    constexpr int margin = 2;
    return width - arrow->Width() / 2 - margin;
}

// The arrow moves down while the mouse button is held over the box.
void DropDownBox::DrawArrow() const
{
    const int arrowTop = LooksPressed(*this) ? height / 2 : height / 3;
    arrow->Draw(ArrowLeft(), arrowTop, arrow->Width() / 2, arrow->Height() / 2, Settings::GuiOpacity);
}

// Shortens the text if it would cover the arrow. The caller must hold textLock.
void DropDownBox::DrawSelectedText() const
{
    const DropDownItem* const item = ItemAt(selectedIndex);
    if (!item || !GuiFont)
        return;
    constexpr int top = 0, margin = 2;
    const int availableWidth = ArrowLeft() - 2 * margin;
    GuiFont->DrawText(disabled ? Color::Grey : Color::White, margin, top, GuiFont->FitText(item->text, availableWidth));
}

// Draws the open list below the box: its background, its outline and the items. The caller must hold textLock.
void DropDownBox::DrawList()
{
    const int lineHeight = GuiMetrics().GetLineHeight();
    const int listTop = lineHeight, listBottom = GetHeight() - 1;   // GetHeight includes the open list
    SetGuiColor(Color::White);
    DrawPicture(*background, 1, listTop + 1, width - 1, listBottom);   // inside the outline

    SetGuiColor(IsMouseOver() ? hoverBorderColor : DefaultBorderColor);
    const PushedMatrix matrix;
    glTranslated(0, listTop, 0);   // what follows is relative to the list
    DrawOutline(width, listBottom - listTop);

    constexpr int textLeft = 2;
    if (GuiFont)
        for (int i = 0; i < static_cast<int>(items.size()); ++i) {
            const Color color = i == hoveredIndex ? Color(hoverBorderColor) : Color::White;
            GuiFont->DrawText(color, textLeft, i * lineHeight, items[i].text);
        }
}

}
