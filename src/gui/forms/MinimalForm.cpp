#include "gui/forms/MinimalForm.h"

#include "foundation/DateTime.h"
#include "gl/text/Font.h"
#include "gui/ControlDrawingScope.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/input/MouseInput.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Menu.h"

#include <GL/glew.h>
#include <algorithm>
#include <cstdlib>
#include <limits>

namespace osmara {

static constexpr int visibleStrip = 3;     // GUI pixels of a hidden form that remain visible
static constexpr int hideDelayMs = 1000;   // how long the pointer must be away until the form hides

static std::shared_ptr<CheckBox> MakeKeepOpenBox()
{
    constexpr int top = 10, left = 10;
    constexpr bool isInverted = false, isPicture = false;
    return MakeControl<CheckBox>("ToggleAutoHideBox", top, left, nullptr, isInverted, isPicture);
}

static std::shared_ptr<PictureButton> MakeMinimizeBox()
{
    constexpr int top = 0, left = 10, width = 0, height = 0;   // as large as the picture
    constexpr int picture = 114, pressedPicture = 115;
    return MakeControl<PictureButton>("MinimizeBox", top, left, width, height, picture, pressedPicture, "");
}

// The form begins undocked, and can't be moved.
MinimalForm::MinimalForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithoutCloseBox), keepOpenBox(MakeKeepOpenBox()),
      minimizeBox(MakeMinimizeBox()), lastUseMs(Milliseconds())
{
    SetAutoHide(false);
    AddChild(minimizeBox);
    fillBackground = true;
    backgroundColor = Color(36, 36, 36);
    SetFloating(false);
}

void MinimalForm::Connect()
{
    Form::Connect();
    // Signals are sent on the mouse input thread, but only the main thread may change the docking.
    Listen(minimizeBox->clicked, [this](auto) {
        RunOnGuiThread("MinimalForm::DockBack", [self = SharedFromThisAs<MinimalForm>()] { self->DockBack(); });
    });
}

void MinimalForm::SetAutoHide(bool hides)
{
    constexpr bool notify = false;
    if (hides)
        keepOpenBox->Uncheck(notify);
    else
        keepOpenBox->Check(notify);
}

bool MinimalForm::GetAutoHide() const
{
    return !keepOpenBox->GetState();
}

// Docks the form at an edge of the window, or nowhere (Undocked). A docked form hides by itself, and has a tab with a
// check box that keeps it open.
void MinimalForm::SetDockSide(int side)
{
    dockSide = side;
    SetAutoHide(side != Undocked);
    RemoveChild(keepOpenBox);   // it may be there from an earlier call
    if (side == Undocked) {
        dockState = Expanded;
        return;
    }
    PlaceKeepOpenBox();
    AddChild(keepOpenBox);
}

// --- The tab lies outside the form, at the side that faces the window's middle.

int MinimalForm::TabThickness() const
{
    constexpr int gaps = 4;
    return gaps + (IsDockedAtTopOrBottom() ? keepOpenBox->height : keepOpenBox->width);
}

// The check box is on the tab, which is outside the form. So its position may be negative or beyond the form's size.
void MinimalForm::PlaceKeepOpenBox()
{
    constexpr int alongTab = 4, gapToForm = 2;
    const int boxWidth = keepOpenBox->width, boxHeight = keepOpenBox->height;
    switch (dockSide) {
    case DockedTop:
        keepOpenBox->top = height + gapToForm;
        keepOpenBox->left = alongTab;
        break;
    case DockedLeft:
        keepOpenBox->top = alongTab;
        keepOpenBox->left = width + gapToForm;
        break;
    case DockedBottom:
        keepOpenBox->top = -boxHeight - gapToForm;
        keepOpenBox->left = alongTab;
        break;
    case DockedRight:
        keepOpenBox->top = alongTab;
        keepOpenBox->left = -boxWidth - gapToForm;
        break;
    }
}

// Long enough for the check box and the text.
int MinimalForm::TabLength() const
{
    constexpr int gaps = 29;
    return GuiMetrics().GetTextWidth(GetText()) + keepOpenBox->width + gaps;
}

// The event must be in the coordinates of the form's parent.
bool MinimalForm::IsOnTab(const MouseEventArgs& event) const
{
    return IsOnTabOfFormAt(left, top, event);
}

// Whether the event would be on the tab if the upper left corner of the form were at this position.
bool MinimalForm::IsOnTabOfFormAt(int formLeft, int formTop, const MouseEventArgs& event) const
{
    const double x = event.x - formLeft, y = event.y - formTop;
    const auto isIn = [&](int tabLeft, int tabTop, int tabWidth, int tabHeight) {
        return x >= tabLeft && x <= tabLeft + tabWidth && y >= tabTop && y <= tabTop + tabHeight;
    };
    const int thickness = TabThickness(), tabLength = TabLength();
    switch (dockSide) {
    case DockedTop:
        return isIn(0, height, tabLength, thickness);
    case DockedLeft:
        return isIn(width, 0, thickness, tabLength);
    case DockedBottom:
        return isIn(0, -thickness, tabLength, thickness);
    case DockedRight:
        return isIn(-thickness, 0, thickness, tabLength);
    default:
        return false;
    }
}

// --- Hiding and reappearing

// Also true over the scene, where the root is the hovered control; false if no control is hovered.
bool MinimalForm::IsPointerAway() const
{
    const auto hovered = GetHoveredControl();
    return hovered && !Contains(hovered);
}

static bool IsAnyPopupOpen()
{
    const auto hovered = Control::GetHoveredControl();
    const bool isListOpen = hovered && hovered->IsPopupOpen();
    return CurrentPopup.Get() || isListOpen;
}

// The docked form only moves away from its edge of the window and back: up and down, or to the left and right.
Relaxed<int>& MinimalForm::SlidingCoordinate()
{
    return IsDockedAtTopOrBottom() ? top : left;
}

// Returns the SlidingCoordinate of the docked form when it doesn't slide. Only a strip of the hidden form is visible.
int MinimalForm::DockedPosition(bool isHidden) const
{
    switch (dockSide) {
    case DockedTop:
        return isHidden ? visibleStrip - height : 0;
    case DockedLeft:
        return isHidden ? visibleStrip - width : 0;
    case DockedBottom:
        return GuiHeight() - (isHidden ? visibleStrip : int(height));
    default:
        return GuiWidth() - (isHidden ? visibleStrip : int(width));
    }
}

// Begins to hide the form (Collapsing) or to bring it back (Expanding).
void MinimalForm::StartSlide(DockState newState)
{
    slideStartMs = Milliseconds();
    dockState = newState;
}

// Returns by how many pixels a sliding form moves in this frame, with the sign of the remaining distance. That is about
// half of the remaining distance, but less at first.
static int SlideStep(int remaining, int64_t elapsedMs)
{
    const int64_t maxPixels = elapsedMs;   // one for each millisecond since the slide began
    int pixels = static_cast<int>(std::min<int64_t>(maxPixels, std::abs(remaining)));
    if (pixels > 2)
        pixels = pixels / 2 + 1;   // a little more than half of the way, so that the form does arrive
    return remaining < 0 ? -pixels : pixels;
}

// Runs in each frame while the form is docked. A sliding form moves one step further, until it has arrived. Any other
// form is placed at its edge again, because the size of the window may have changed.
void MinimalForm::PlaceDocked()
{
    Relaxed<int>& position = SlidingCoordinate();
    const bool isHiddenOrHiding = dockState == Collapsed || dockState == Collapsing;
    const int destination = DockedPosition(isHiddenOrHiding);
    if (!IsSliding()) {
        position = destination;
        return;
    }
    position = position + SlideStep(destination - position, Milliseconds() - slideStartMs);
    if (position == destination) {
        dockState = isHiddenOrHiding ? Collapsed : Expanded;
        RefreshHover();   // the pointer may be over the form now, or over the tab of another one
    }
}

// Lets the hidden form slide into the window, in front of the other forms. Does nothing if it is visible or already
// sliding.
void MinimalForm::Expand()
{
    if (dockState != Collapsed)
        return;
    StartSlide(Expanding);
    Relayout();
    constexpr bool raise = true;
    Form::Show(raise);
}

// Keeps a part of the floating form inside the window, so that the user can drag it back.
void MinimalForm::UpdateFloating()
{
    constexpr int visibleLength = 50;   // pixels of the form that stay inside the window
    top = std::min(std::max<int>(top, 0), GuiHeight() - visibleLength);
    left = std::min(std::max<int>(left, visibleLength - width), GuiWidth() - visibleLength);
}

void MinimalForm::OnUpdate()
{
    if (floating)
        UpdateFloating();
    else if (dockSide != Undocked)
        UpdateDocked();
}

// Runs in each frame. Hides the form after the pointer has been away from it for a while, and brings it back if it must
// stay open.
void MinimalForm::UpdateDocked()
{
    const int64_t nowMs = Milliseconds();
    const bool isUsed = dockState != Expanded || !IsPointerAway();
    if (isUsed)
        lastUseMs = nowMs;
    const bool isUnused = nowMs - lastUseMs > hideDelayMs && !IsAnyPopupOpen();

    if (!GetAutoHide())
        Expand();   // does nothing if it is open already
    else if (isUnused)
        StartSlide(Collapsing);
    PlaceDocked();
}

// --- Floating

// Only a floating form can be moved, resized and docked again. Only a docked one has a tab.
void MinimalForm::SetFloating(bool floats)
{
    floating = floats;
    movableHorizontally = movableVertically = floats;
    resizableLeft = resizableRight = resizableBottom = floats && isResizableWhileFloating;
    minimizeBox->hidden = !floats;
    keepOpenBox->hidden = floats;
}

// Turns the panel into an ordinary form, with a title bar by which the user can move it. DockBack undoes this.
void MinimalForm::MakeMovable()
{
    if (floating)
        return;
    dockedGeometry = {left, top, width, height};
    constexpr int roomForTitle = 20;
    height += roomForTitle;
    SetFloating(true);
    Relayout();
    BringIntoWindow();   // the title bar has made the form larger
}

// Returns the floating form to where it was before MakeMovable. It then stays open.
void MinimalForm::DockBack()
{
    if (!floating)
        return;
    SetAutoHide(false);
    dockState = Expanded;
    SetFloating(false);   // before SetBounds, which then leaves no room for a title bar
    SetBounds(dockedGeometry.top, dockedGeometry.left, dockedGeometry.width, dockedGeometry.height);
}

// While the form is docked, it has no title bar above its content, and may be larger than the window.
void MinimalForm::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    if (floating) {
        Form::SetBounds(newTop, newLeft, newWidth, newHeight);
        return;
    }
    constexpr int unlimited = std::numeric_limits<int>::max();
    const Frame frame{.aboveContent = margin, .atOtherSides = margin};
    PlaceContent(frame, newTop, newLeft, newWidth, newHeight, unlimited, unlimited);
    PlaceKeepOpenBox();   // its position depends on the form's size
}

// --- Input

bool MinimalForm::HitTest(const MouseEventArgs& event) const
{
    const bool hasTab = !floating && !hidden;
    return Form::HitTest(event) || (hasTab && !event.handled && IsOnTab(event));
}

std::shared_ptr<Control> MinimalForm::GetControlAt(const MouseEventArgs& event)
{
    return IsSliding() && HitTest(event) ? keepOpenBox : Form::GetControlAt(event);
}

bool MinimalForm::OnTitleBar(const MouseEventArgs& event) const
{
    return floating && Form::OnTitleBar(event);
}

// Runs on the mouse input thread. When the pointer touches the visible strip or the tab of a hidden form, the main
// thread lets the form slide into the window. A form that is just hiding ignores the pointer.
void MinimalForm::OnMouseMove(MouseEventArgs& event)
{
    const bool isHiding = !floating && dockState == Collapsing;
    if (isHiding) {
        event.handled = true;
        return;
    }
    Form::OnMouseMove(event);
    const bool isHidden = !floating && dockState == Collapsed;
    if (isHidden)
        RunOnGuiThread("MinimalForm::Expand", [self = SharedFromThisAs<MinimalForm>()] { self->Expand(); });
}

// Whether the event is where the tab is while the form is hidden, even if the form has moved since.
bool MinimalForm::IsOnTabOfHiddenForm(const MouseEventArgs& event) const
{
    constexpr bool isHidden = true;
    const int hiddenPosition = DockedPosition(isHidden);
    return IsDockedAtTopOrBottom() ? IsOnTabOfFormAt(left, hiddenPosition, event)
                                   : IsOnTabOfFormAt(hiddenPosition, top, event);
}

// A click on the tab decides whether the docked form hides by itself. If the form is already sliding into the window, a
// click where its tab was before keeps it open.
void MinimalForm::OnLeftClick(MouseEventArgs& event)
{
    const bool canBeOnTab = !floating && !event.handled;
    if (canBeOnTab && IsOnTab(event))
        SetAutoHide(!GetAutoHide());
    else if (canBeOnTab && dockState == Expanding && IsOnTabOfHiddenForm(event))
        SetAutoHide(false);
    Form::OnLeftClick(event);
}

// The docked form has a menu with a single item, which makes the form floating.
void MinimalForm::OnRightClick(MouseEventArgs& event)
{
    if (floating) {
        Form::OnRightClick(event);
        return;
    }
    if (!canFloat || event.handled)
        return;
    const auto menu = MakeControl<Menu>();
    menu->AddItem("Movable", [self = SharedFromThisAs<MinimalForm>()] {
        RunOnGuiThread("MinimalForm::MakeMovable", [self] { self->MakeMovable(); });
    });
    constexpr bool raise = true;
    menu->Show(raise);
    event.handled = true;
}

// --- Drawing

// While the docked form is hidden, its widgets aren't drawn. Its tab, which Draw draws, remains visible.
void MinimalForm::Render()
{
    const bool isHidden = !floating && dockState == Collapsed;
    if (!isHidden) {
        Form::Render();
        return;
    }
    if (hidden || width <= 0 || height <= 0)
        return;
    const ControlDrawingScope originAtForm(*this);   // moves OpenGL's origin to the form's upper left corner
    Draw();
    DrawOverlay();
    OfferTooltip();
}

// Draws the docked form without its widgets, and its tab.
void MinimalForm::Draw()
{
    if (floating) {
        Form::Draw();
        return;
    }
    if (fillBackground) {
        SetGuiColor(backgroundColor);
        FillBox(0, 0, width, height);
    }
    DrawBorder(FrameGrey);
    if (IsDockedAtTopOrBottom())
        DrawHorizontalTab();
    else if (dockSide == DockedLeft || dockSide == DockedRight)
        DrawVerticalTab();
}

// Draws the tab without its text. The position is relative to the form's top left corner.
void MinimalForm::DrawTab(int x, int y, int tabWidth, int tabHeight)
{
    SetGuiColor(Color::White);
    DrawPicture(*bodyPicture, x, y, x + tabWidth, y + tabHeight);
    SetGuiColor(IsMouseOver() ? hoverBorderColor : FrameGrey);
    const PushedMatrix matrix;
    glTranslated(x, y, 0);
    DrawOutline(tabWidth, tabHeight);
}

// Draws the tab of a form at the top or bottom of the window, below or above the form. The check box is at the left end
// of the tab, and the text is centred in the rest.
void MinimalForm::DrawHorizontalTab()
{
    const int boxWidth = keepOpenBox->width, thickness = TabThickness(), tabLength = TabLength();
    const int tabTop = dockSide == DockedTop ? int(height) : -thickness;
    const int textCentre = boxWidth + (tabLength - boxWidth) / 2;
    const PushedMatrix matrix;
    glTranslated(0, tabTop, 0);
    DrawTab(0, 0, tabLength, thickness);
    if (GuiFont)
        GuiFont->DrawTextCentered(Color::White, textCentre, 0, GetText());
}

// Draws a text that runs downwards or upwards. The origin must be the upper left corner of the tab, and `centreY` is
// the position of the text's middle below it.
static void DrawTextAlongTab(const String& tabText, int centreY, bool readsDownwards)
{
    if (readsDownwards) {
        constexpr int textTopX = 17;   // where the upper edge of the text is: it faces to the right
        glRotated(90, 0, 0, 1);        // from here on, x points downwards, and y to the left
        GuiFont->DrawTextCentered(Color::White, centreY, -textTopX, tabText);
    } else {
        glRotated(-90, 0, 0, 1);   // from here on, x points upwards, and y to the right
        GuiFont->DrawTextCentered(Color::White, -centreY, 0, tabText);
    }
}

// Draws the tab of a form at the left or right of the window, beside the form. The check box is at the upper end of the
// tab, and the text is centred in the rest.
void MinimalForm::DrawVerticalTab()
{
    const int boxLength = keepOpenBox->width, thickness = TabThickness(), tabLength = TabLength();
    const int tabLeft = dockSide == DockedLeft ? int(width) : -thickness;
    const int textCentre = boxLength + (tabLength - boxLength) / 2;
    const PushedMatrix matrix;
    glTranslated(tabLeft, 0, 0);
    DrawTab(0, 0, thickness, tabLength);
    if (GuiFont)
        DrawTextAlongTab(GetText(), textCentre, dockSide == DockedLeft);
}

}
