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

// Returns where a menu of this length begins on one axis: at the pointer or, if the window ends before the menu does,
// so that the menu ends at the pointer.
static int FindMenuStart(int pointer, int menuLength, int windowLength)
{
    const bool fits = pointer + menuLength < windowLength;
    return fits ? pointer : std::max(pointer - menuLength, 0);
}

// Opens the menu at the pointer. As CurrentPopup, it is drawn in front of all other controls and gets the mouse events
// first. So it need not be raised, and the argument is ignored.
void Menu::Show(bool)
{
    constexpr bool raise = false;
    Control::Show(raise);
    Relayout();   // determines the size, which the position depends on
    const MouseEventArgs pointer = LastGuiMouseEvent();
    SetLeft(FindMenuStart(static_cast<int>(pointer.x), width, GuiWidth()));
    SetTop(FindMenuStart(static_cast<int>(pointer.y), height, GuiHeight()));
    CurrentPopup.Set(shared_from_this());
}

static bool IsButtonRelease(const MouseEventArgs& event)
{
    return event.type == MouseEventArgs::LeftReleased || event.type == MouseEventArgs::RightReleased ||
           event.type == MouseEventArgs::MiddleReleased;
}

// An open menu gets all mouse events, wherever the pointer is. A click beside it only closes it; the base class handles
// all other events.
void Menu::OnMouseEvent(MouseEventArgs& event)
{
    const bool canHandle = !event.handled && !hidden && !disabled;
    if (IsButtonRelease(event) && canHandle && !HitTest(event))
        CloseMenu(event);
    else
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
