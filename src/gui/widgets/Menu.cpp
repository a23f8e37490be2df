#include "gui/widgets/Menu.h"

#include "gui/ControlGroup.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"

#include <algorithm>

namespace osmara {

// No other control gets the event that closes the menu.
static void CloseMenu(MouseEventArgs& event)
{
    CurrentPopup.Set(nullptr);
    event.handled = true;
}

// Its size follows from the items, and its position from the pointer when it is shown.
Menu::Menu()
    : Panel("Menu", 0, 0, 0, 0), items(MakeControl<VerticalControlGroup>("Menu", 0, 0, 0, 0, ControlGroup::Direct))
{
    margin = 3;
    fillBackground = true;
    backgroundColor = Color::DarkGrey;
}

void Menu::Connect()
{
    Panel::Connect();
    SetContent(items);
}

// An item without an action, such as a heading, only closes the menu.
std::shared_ptr<MenuItem> Menu::AddItem(String text, std::function<void()> action)
{
    const auto item = MakeControl<MenuItem>(std::move(text), std::move(action));
    items->AddAsChild(item);
    return item;
}

// Opens the menu at the pointer: to the right and below, or on the other side if the window ends there. A menu is
// always in front, so the argument is ignored.
void Menu::Show(bool)
{
    constexpr bool raise = false;   // a menu has no siblings
    Control::Show(raise);
    Relayout();
    const MouseEventArgs pointer = LastGuiMouseEvent();
    const int x = static_cast<int>(pointer.x), y = static_cast<int>(pointer.y);
    const bool fitsRight = x + width < GuiWidth(), fitsBelow = y + height < GuiHeight();
    SetLeft(fitsRight ? x : std::max(x - width, 0));
    SetTop(fitsBelow ? y : std::max(y - height, 0));
    CurrentPopup.Set(shared_from_this());
}

// A click beside the open menu only closes it.
void Menu::OnMouseEvent(MouseEventArgs& event)
{
    const bool isRelease = event.type == MouseEventArgs::LeftReleased || event.type == MouseEventArgs::RightReleased ||
                           event.type == MouseEventArgs::MiddleReleased;
    if (isRelease && !event.handled && !hidden && !disabled && !HitTest(event)) {
        CloseMenu(event);
        return;
    }
    Panel::OnMouseEvent(event);
}

void Menu::OnLeftClick(MouseEventArgs& event)
{
    CloseMenu(event);
}

void Menu::OnRightClick(MouseEventArgs& event)
{
    CloseMenu(event);
}

// The hovered control gets the remaining events of a drag. So the item under the pointer becomes the hovered one, and
// is chosen if the button is released there.
void Menu::OnLeftDrag(MouseEventArgs& event)
{
    const auto itemUnderPointer = GetControlAt(event);
    SetHoveredControl(itemUnderPointer ? itemUnderPointer : shared_from_this());
    Panel::OnLeftDrag(event);
}

MenuItem::MenuItem(String text, std::function<void()> action)
    : Label("MenuItem", 0, 0, 0, std::move(text), Left), action(std::move(action))
{
}

void MenuItem::OnLeftClick(MouseEventArgs& event)
{
    if (action)
        action();
    CloseMenu(event);
}

void MenuItem::OnRightClick(MouseEventArgs& event)
{
    CloseMenu(event);
}

}
