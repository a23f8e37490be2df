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
      minimizeBox(MakeMinimizeBox()), lastHoverMs(Milliseconds())
{
    SetAutoHide(false);
    minimizeBox->Hide();   // only visible while the form is floating
    AddChild(minimizeBox);
    fillBackground = true;
    backgroundColor = Color(36, 36, 36);
    movableHorizontally = movableVertically = false;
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

// Chooses the edge of the window at which the form is. At an edge, it hides by itself, and has a tab with a check box
// that keeps it open. `slide` has no lasting effect: the next OnUpdate makes the docked form immovable.
void MinimalForm::SetDockSide(int side, bool slide)
{
    dockSide = side;
    SetAutoHide(side != Undocked);
    RemoveChild(keepOpenBox);
    if (side == Undocked)
        return;
    movableHorizontally = slide && IsDockedAtTopOrBottom();
    movableVertically = slide && !IsDockedAtTopOrBottom();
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

// The tab is outside the form, at the side that faces the middle of the window. The event must be in the coordinates of
// the form's parent.
bool MinimalForm::IsOnTab(const MouseEventArgs& event) const
{
    const double x = event.x - left, y = event.y - top;
    const auto isIn = [&](int tabLeft, int tabTop, int tabWidth, int tabHeight) {
        return x >= tabLeft && x <= tabLeft + tabWidth && y >= tabTop && y <= tabTop + tabHeight;
    };
    const int thickness = TabThickness();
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

// Returns where the docked form is when it doesn't slide: this is its `top` if it is docked at the top or bottom of the
// window, otherwise its `left`. The state is Expanded or Collapsed, when only a strip is visible.
int MinimalForm::DockedPosition(int restingState) const
{
    const bool isCollapsed = restingState == Collapsed;
    switch (dockSide) {
    case DockedTop:
        return isCollapsed ? visibleStrip - height : 0;
    case DockedLeft:
        return isCollapsed ? visibleStrip - width : 0;
    case DockedBottom:
        return GuiHeight() - (isCollapsed ? visibleStrip : int(height));
    case DockedRight:
        return GuiWidth() - (isCollapsed ? visibleStrip : int(width));
    default:
        return 0;
    }
}

// Moves the form away from its edge of the window or towards it. Does nothing if it isn't docked.
void MinimalForm::SetDockedPosition(int position)
{
    if (IsDockedAtTopOrBottom())
        top = position;
    else if (dockSide == DockedLeft || dockSide == DockedRight)
        left = position;
}

// The new state is Collapsing or Expanding. OnUpdate then moves the form in each frame.
void MinimalForm::StartSlide(DockState newState)
{
    const int distance = DockedPosition(Collapsed) - DockedPosition(Expanded);
    slideRemaining = newState == Collapsing ? distance : -distance;
    slideStartMs = Milliseconds();
    dockState = newState;
}

// Moves the form one step further. The steps become larger with the time since the slide began, and smaller again near
// its end, because each is at most about half of what remains.
void MinimalForm::Slide()
{
    const int64_t elapsedMs = Milliseconds() - slideStartMs;
    int pixels = static_cast<int>(std::min<int64_t>(elapsedMs, std::abs(slideRemaining)));
    if (pixels > 2)
        pixels = pixels / 2 + 1;
    const int step = slideRemaining < 0 ? -pixels : pixels;
    SetDockedPosition((IsDockedAtTopOrBottom() ? top : left) + step);
    slideRemaining -= step;

    if (slideRemaining == 0) {
        dockState = dockState == Collapsing ? Collapsed : Expanded;
        RefreshHover();   // the pointer may be over the form now, or over the tab of another one
    }
}

// Lets the hidden form slide into the window. Does nothing if it is visible or already sliding.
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

// Runs in each frame. Decides whether the docked form slides out of the window or into it, and moves it.
void MinimalForm::OnUpdate()
{
    minimizeBox->hidden = !floating;
    keepOpenBox->hidden = floating;
    resizableLeft = resizableRight = resizableBottom = movableHorizontally = movableVertically = floating;
    if (floating) {
        UpdateFloating();
        return;
    }

    const bool hidesByItself = GetAutoHide();
    if (hidesByItself)
        PlaceKeepOpenBox();
    const int64_t nowMs = Milliseconds();
    if (dockState != Expanded || !IsPointerAway())
        lastHoverMs = nowMs;
    const bool isDelayOver = nowMs - lastHoverMs > hideDelayMs;

    if (dockState == Collapsed && !hidesByItself)
        Expand();
    else if (dockState == Expanded && hidesByItself && isDelayOver && !IsAnyPopupOpen())
        StartSlide(Collapsing);

    if (dockState == Expanded || dockState == Collapsed)
        SetDockedPosition(DockedPosition(dockState));   // the window's size may have changed
    else
        Slide();
    constexpr int gaps = 29;
    tabLength = GuiMetrics().GetTextWidth(GetText()) + keepOpenBox->width + gaps;
}

// --- Floating

// Turns the panel into an ordinary form, with a title bar by which the user can move it. DockBack undoes this.
void MinimalForm::MakeMovable()
{
    if (floating)
        return;
    dockedGeometry = {left, top, width, height, movableHorizontally, movableVertically};
    constexpr int roomForTitle = 20;
    height += roomForTitle;
    movableHorizontally = movableVertically = true;
    floating = true;
    Relayout();
    BringIntoWindow();   // the title bar has made the form larger
}

// Returns the floating form to where it was before MakeMovable. It then stays open.
void MinimalForm::DockBack()
{
    if (!floating)
        return;
    movableHorizontally = dockedGeometry.movableHorizontally;
    movableVertically = dockedGeometry.movableVertically;
    SetAutoHide(false);
    dockState = Expanded;
    floating = false;
    SetBounds(dockedGeometry.top, dockedGeometry.left, dockedGeometry.width, dockedGeometry.height);
}

// A docked form has no title bar, and its size isn't limited to that of the window.
void MinimalForm::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    if (floating) {
        Form::SetBounds(newTop, newLeft, newWidth, newHeight);
        return;
    }
    constexpr int unlimited = std::numeric_limits<int>::max();
    const Frame frame{.top = margin, .margin = margin};
    PlaceContent(frame, newTop, newLeft, newWidth, newHeight, unlimited, unlimited);
    if (GetAutoHide())
        PlaceKeepOpenBox();
}

// --- Input

bool MinimalForm::HitTest(const MouseEventArgs& event) const
{
    const bool hasTab = !floating && !hidden;
    return Form::HitTest(event) || (hasTab && !event.handled && IsOnTab(event));
}

std::shared_ptr<Control> MinimalForm::GetControlAt(const MouseEventArgs& event)
{
    const bool isSliding = !floating && (dockState == Collapsing || dockState == Expanding);
    return isSliding && HitTest(event) ? keepOpenBox : Form::GetControlAt(event);
}

bool MinimalForm::OnTitleBar(const MouseEventArgs& event) const
{
    return floating && Form::OnTitleBar(event);
}

// When the pointer touches the strip or the tab of a hidden form, the form slides into the window. While the form
// hides, the pointer has no effect on it.
void MinimalForm::OnMouseMove(MouseEventArgs& event)
{
    if (!floating && dockState == Collapsing) {
        heldHandle = 0;
        event.handled = true;
        return;
    }
    Form::OnMouseMove(event);
    if (!floating && dockState == Collapsed)
        RunOnGuiThread("MinimalForm::Expand", [self = SharedFromThisAs<MinimalForm>()] { self->Expand(); });
}

// A click on the tab decides whether the docked form hides by itself.
void MinimalForm::OnLeftClick(MouseEventArgs& event)
{
    if (!floating && !event.handled) {
        // The form may already have begun to slide into the window when the user clicks on its tab. The user then meant
        // the tab where it was while the form was hidden.
        MouseEventArgs eventBeforeSlide = event;
        if (IsDockedAtTopOrBottom())
            eventBeforeSlide.y += top - DockedPosition(Collapsed);
        else
            eventBeforeSlide.x += left - DockedPosition(Collapsed);

        if (IsOnTab(event))
            SetAutoHide(!GetAutoHide());
        else if (dockState == Expanding && IsOnTab(eventBeforeSlide))
            SetAutoHide(false);
    }
    Form::OnLeftClick(event);
}

// A drag that begins on the tab moves the docked form only along its edge of the window, and only if it is movable
// there. Any other drag is that of an ordinary form.
void MinimalForm::OnLeftDrag(MouseEventArgs& event)
{
    const bool startsOnTab = !floating && !event.handled && !heldHandle && IsOnTab(event);
    if (startsOnTab)
        heldHandle = TabHandle;   // until the button is released, wherever the pointer moves
    if (heldHandle != TabHandle) {
        Form::OnLeftDrag(event);
        return;
    }
    const glm::ivec2 step = TakeDragStep(event);
    if (IsDockedAtTopOrBottom())
        left += movableHorizontally ? step.x : 0;
    else
        top += movableVertically ? step.y : 0;
    KeepPartInWindow();
    event.handled = true;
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

// Unlike Control::Render, this doesn't clip, and draws no widgets while the docked form is hidden. Its tab, which Draw
// draws, then remains.
void MinimalForm::Render()
{
    if (floating) {
        Form::Render();
        return;
    }
    if (hidden || width <= 0 || height <= 0)
        return;
    const ControlDrawingScope originAtForm(*this);
    Draw();
    if (dockState != Collapsed) {
        const auto children = GetChildren();
        for (auto child = children.rbegin(); child != children.rend(); ++child)   // the first child is in front
            (*child)->Render();
    }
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

// Draws the tab below or above the form. Its text is centred in the part beside the check box.
void MinimalForm::DrawHorizontalTab()
{
    const int boxWidth = keepOpenBox->width, thickness = TabThickness();
    const int tabTop = dockSide == DockedTop ? int(height) : -thickness;
    const PushedMatrix matrix;
    glTranslated(0, tabTop, 0);
    DrawTab(0, 0, tabLength, thickness);
    if (GuiFont)
        GuiFont->DrawTextCentered(Color::White, boxWidth + (tabLength - boxWidth) / 2, 0, GetText());
}

// Draws the tab to the right or left of the form. Its text is turned, and centred in the part below the check box.
void MinimalForm::DrawVerticalTab()
{
    const int boxLength = keepOpenBox->width, thickness = TabThickness();
    const int tabLeft = dockSide == DockedLeft ? int(width) : -thickness;
    const PushedMatrix matrix;
    glTranslated(tabLeft, 0, 0);
    DrawTab(0, 0, thickness, tabLength);
    if (!GuiFont)
        return;

    // After the rotation, the text's x runs along the tab, and its y across the tab.
    const bool readsDownwards = dockSide == DockedLeft;
    const int textCentre = boxLength + (tabLength - boxLength) / 2;
    if (readsDownwards) {
        constexpr int textTop = -17;   // the tab's outer edge: downwards in the text is towards the form
        glRotated(90, 0, 0, 1);
        GuiFont->DrawTextCentered(Color::White, textCentre, textTop, GetText());
    } else {
        glRotated(-90, 0, 0, 1);
        GuiFont->DrawTextCentered(Color::White, -textCentre, 0, GetText());
    }
}

}
