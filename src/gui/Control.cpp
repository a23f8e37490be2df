#include "gui/Control.h"

#include "foundation/DateTime.h"
#include "gl/text/Font.h"
#include "gui/ControlClip.h"
#include "gui/Drawing.h"
#include "gui/DrawingPlace.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/tasks/FrameRequest.h"

#include <GL/glew.h>
#include <algorithm>
#include <glm/vec2.hpp>
#include <optional>
#include <utility>

namespace osmara {

// What the mouse input thread decides and the main thread draws.
static constinit struct {
    Mutex lock;   // guards all below
    std::weak_ptr<Control> hovered, focused;
    DateTime hoverStart;
} attention;

Control::Control(String name) : name(std::move(name)) {}

Control::Control(String name, int top, int left, int width, int height)
    : top(top), left(left), width(std::max(width, 0)), height(std::max(height, 0)), name(std::move(name))
{
}

Control::~Control() = default;

// --- Text

String Control::GetText() const
{
    MutexLock guard(textLock);
    return text;
}

void Control::StoreText(String newText)
{
    MutexLock guard(textLock);
    text = std::move(newText);
}

String Control::GetTooltip() const
{
    MutexLock guard(textLock);
    return tooltip;
}

void Control::SetTooltip(String newTooltip)
{
    MutexLock guard(textLock);
    tooltip = std::move(newTooltip);
}

// --- The tree

void Control::ClearChildren()
{
    for (const auto& child : GetChildren())
        child->ClearChildren();
    EmptyChildList();
}

void Control::AttachTo(const std::shared_ptr<Control>& parent)
{
    parent->AddChild(shared_from_this());
}

void Control::BringToFront()
{
    const auto root = RootControl.Get();
    if (!root)
        return;
    const auto self = shared_from_this();
    for (const auto& ancestor : root->GetPathTo(self))
        if (ancestor != self)
            ancestor->MoveToListStart(self);
}

bool Control::Contains(const std::shared_ptr<Control>& control) const
{
    if (control.get() == this)
        return true;
    const auto now = GetChildren();
    return std::any_of(now.begin(), now.end(), [&](const auto& child) { return child->Contains(control); });
}

Control::ControlPath Control::GetPathTo(const std::shared_ptr<Control>& target)
{
    if (target.get() == this)
        return {target};
    for (const auto& child : GetChildren()) {
        ControlPath path = child->GetPathTo(target);
        if (!path.empty()) {
            path.push_back(shared_from_this());
            return path;
        }
    }
    return {};
}

String Control::GetPath(const std::shared_ptr<Control>& target) const
{
    if (target.get() == this)
        return name;
    for (const auto& child : GetChildren()) {
        const String path = child->GetPath(target);
        if (!path.empty())
            return name + "." + path;
    }
    return {};
}

void Control::HideAllChildren(Control& parent)
{
    for (const auto& child : parent.GetChildren())
        child->Hide();
}

ScopedChildControl::ScopedChildControl(std::shared_ptr<Control> newParent, std::shared_ptr<Control> newChild)
    : parent(std::move(newParent)), child(std::move(newChild))
{
    if (!parent || !child)
        return;
    parent->AddChild(child);
    parent->SortChildren(CompareControlLayer);
}

ScopedChildControl::~ScopedChildControl()
{
    if (!parent || !child)
        return;
    parent->RemoveChild(child);
    parent->SortChildren(CompareControlLayer);
    if (const auto root = RootControl.Get())
        root->RemoveChild(child);
}

// --- Each frame

void Control::Update()
{
    if (hidden)
        return;
    OnUpdate();
    for (const auto& child : GetChildren())
        child->Update();
}

void Control::Render()
{
    if (hidden || width <= 0 || height <= 0)
        return;
    DrawingPlace place(*this);
    {
        GLAttribScope clip;
        if (clipChildren) {
            BeginStencilClip(clip, *this);
            place.SeeOnly(width, height);
        }
        if (fillBackground)
            FillRect(backgroundColor);
        if (drawBeforeChildren)
            Draw();
        const auto now = GetChildren();
        for (auto child = now.rbegin(); child != now.rend(); ++child)
            if (place.CanSee(**child))
                (*child)->Render();
        if (!drawBeforeChildren)
            Draw();
        DrawOverlay();
    }
    if (drawBorder)
        DrawBorder(borderColor);
    OfferTooltip();
}

static const Control* offersTooltip = nullptr;   // main thread

void Control::OfferTooltip() const
{
    if (IsMouseOver())
        offersTooltip = this;
}

void Control::DrawOfferedTooltip()
{
    const auto hovered = GetHoveredControl();
    if (hovered && hovered.get() == std::exchange(offersTooltip, nullptr))
        hovered->DrawTooltip();
}

void Control::DrawTooltip() const
{
    if (!GuiFont)
        return;
    const MouseEventArgs mouse = LastGuiMouseEvent();
    if ((mouse.leftDown || mouse.rightDown) && !TooltipAlways())
        return;
    const String shown = GetTooltip();
    if (shown.empty())
        return;
    {
        MutexLock guard(attention.lock);
        if ((DateTime::Now() - attention.hoverStart).Seconds() <= TooltipDelay()) {
            RequestFrame();   // until it is time
            return;
        }
    }
    const Unclipped unclipped;
    const PushedMatrix matrix;
    glLoadIdentity();
    const std::vector<String> lines = GuiFont->WrapText(shown, 0);
    int widest = 0;
    for (const String& line : lines)
        widest = std::max(widest, GuiFont->GetTextWidth(line));
    // Beside the pointer, but inside the window.
    const int x = std::max(std::min(int(mouse.x) + 20, GuiWidth() - widest - 4), 0);
    const int tall = int(lines.size()) * GuiFont->GetLineHeight();
    const int below = int(mouse.y) + 20, above = int(mouse.y) - tall - 8;
    GuiFont->DrawLinesWithBackground(Color::White, x, below + tall > GuiHeight() && above > 0 ? above : below, lines,
                                     Color::Black);
}

void Control::DrawBorder(const Color& color)
{
    SetGuiColor(IsMouseOver() ? hoverBorderColor : color);
    DrawOutline(width, height);
}

void Control::FillRect(const Color& color)
{
    SetGuiColor(color);
    FillBox(0, 0, width, height);
}

void Control::DrawTexture(const int& textureId)
{
    const Texturing2D texturing;
    SetGuiColor(Color::White);
    glBindTexture(GL_TEXTURE_2D, textureId);
    glBegin(GL_TRIANGLE_FAN);
    glTexCoord2i(0, 1);
    glVertex2i(0, 0);
    glTexCoord2i(0, 0);
    glVertex2i(0, height);
    glTexCoord2i(1, 0);
    glVertex2i(width, height);
    glTexCoord2i(1, 1);
    glVertex2i(width, 0);
    glEnd();
}

// --- Finding the control under the pointer

std::shared_ptr<Control> Control::GetControlAt(const MouseEventArgs& event)
{
    MouseEventArgs local = event;
    local.x -= left;
    local.y -= top;
    for (const auto& child : GetChildren())
        if (child->HitTest(local) && !child->IsSpacer() && !child->IsHidden())   // most are missed: ask that first
            return child->GetControlAt(local);
    return !hidden && HitTest(event) ? shared_from_this() : nullptr;
}

bool Control::HitTest(const MouseEventArgs& event) const
{
    if (hidden || event.handled)
        return false;
    return event.y >= top && event.y <= top + height && event.x >= left && event.x <= left + width;
}

bool Control::AnyChildHit(const MouseEventArgs& event) const
{
    MouseEventArgs local = event;
    local.x -= left;
    local.y -= top;
    const auto now = GetChildren();
    return std::any_of(now.begin(), now.end(),
                       [&](const auto& child) { return child->HitTest(local) && !child->IsSpacer(); });
}

MouseEventArgs Control::ToLocal(MouseEventArgs event, const std::shared_ptr<Control>&) const
{
    event.x -= left;
    event.y -= top;
    return event;
}

MouseEventArgs Control::ToChildCoordinates(MouseEventArgs event, const ControlPath& path,
                                           const std::shared_ptr<Control>& target)
{
    for (auto control = path.rbegin(); control != path.rend() && *control != target; ++control)
        event = (*control)->ToLocal(event, target);
    return event;
}

// The corner of a control in GUI pixels from the top left of the GUI; nothing without a root.
static std::optional<glm::ivec2> CornerInWindow(const std::shared_ptr<Control>& control)
{
    if (const DrawingPlace* place = DrawingPlace::Current(); place && &place->control == control.get())
        return glm::ivec2(place->x, place->y);
    const auto root = RootControl.Get();
    if (!root)
        return {};
    const auto path = root->GetPathTo(control);
    if (path.empty())
        return glm::ivec2(0);
    const MouseEventArgs origin = Control::ToChildCoordinates({}, path, control);
    return glm::ivec2(control->GetLeft() - int(origin.x), control->GetTop() - int(origin.y));
}

int GetControlWindowX(const std::shared_ptr<Control>& control)
{
    const auto corner = CornerInWindow(control);
    return corner ? corner->x + CurrentTileColumn() * GuiWidth() : 0;
}

int GetControlWindowTop(const std::shared_ptr<Control>& control)
{
    const auto corner = CornerInWindow(control);
    return corner ? GuiHeight() - corner->y + CurrentTileRow() * GuiHeight() : 0;
}

int GetControlWindowY(const std::shared_ptr<Control>& control)
{
    return GetControlWindowTop(control) - control->GetHeight();
}

// --- Input

void Control::OnMouseEvent(MouseEventArgs& event)
{
    if (event.handled || hidden || !(IsMouseOver() || HitTest(event)))
        return;

    if (disabled) {   // context menus stay within reach
        if (event.type == MouseEventArgs::RightReleased)
            OnRightClick(event);
        else if (event.type == MouseEventArgs::RightDrag)
            OnRightDrag(event);
        return;
    }
    if (event.type == MouseEventArgs::Move) {
        OnMouseMove(event);
        return;
    }

    BringToFront();
    if (event.dragStart)
        dragOrigin = event;
    // A release counts where it happens: not for the control in which a drag began, when the pointer has left it.
    const bool released = event.type >= MouseEventArgs::LeftReleased && event.type <= MouseEventArgs::MiddleReleased;
    if (released && !HitTest(event))
        return;
    const bool ended = event.wasDragging;
    switch (event.type) {
    case MouseEventArgs::LeftReleased:
        ended ? OnLeftDrag(event) : OnLeftClick(event);
        break;
    case MouseEventArgs::RightReleased:
        ended ? OnRightDrag(event) : OnRightClick(event);
        break;
    case MouseEventArgs::MiddleReleased:
        ended ? OnMiddleDrag(event) : OnMiddleClick(event);
        break;
    case MouseEventArgs::LeftDrag:
        OnLeftDrag(event);
        break;
    case MouseEventArgs::RightDrag:
        OnRightDrag(event);
        break;
    case MouseEventArgs::MiddleDrag:
        OnMiddleDrag(event);
        break;
    case MouseEventArgs::Wheel:
        OnMouseWheel(event);
        break;
    default:
        break;
    }
}

bool Control::OnKey(unsigned)
{
    BringToFront();
    return true;
}

void Control::PerformClick()
{
    BringToFront();
    MouseEventArgs event(left + width / 2, top + height / 2);
    OnLeftClick(event);
}

void Control::TakeKeyboardFocus()
{
    SetKeyboardFocus(shared_from_this());
}

void Control::DropKeyboardFocus()
{
    SetKeyboardFocus(nullptr);
}

bool Control::IsMouseOver() const
{
    return GetHoveredControl().get() == this;
}

std::shared_ptr<Control> Control::GetHoveredControl()
{
    MutexLock guard(attention.lock);
    return attention.hovered.lock();
}

void Control::SetHoveredControl(const std::shared_ptr<Control>& control)
{
    const auto previous = GetHoveredControl();
    if (control == previous)
        return;
    if (previous)
        previous->OnMouseLeave();
    {
        MutexLock guard(attention.lock);
        attention.hovered = control;
        attention.hoverStart = DateTime::Now();
    }
    if (control)
        control->OnMouseEnter();
}

std::shared_ptr<Control> Control::GetKeyboardFocus()
{
    MutexLock guard(attention.lock);
    return attention.focused.lock();
}

void Control::SetKeyboardFocus(const std::shared_ptr<Control>& control)
{
    MutexLock guard(attention.lock);
    attention.focused = control;
}

// --- Place and state

void Control::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    SetTop(newTop);
    SetLeft(newLeft);
    SetWidth(newWidth);
    SetHeight(newHeight);
}

void Control::Relayout()
{
    SetBounds(top, left, width, height);
}

void Control::SetTop(int value)
{
    top = value;
}

void Control::SetLeft(int value)
{
    left = value;
}

void Control::SetWidth(int value)
{
    width = std::max(value, 0);
}

void Control::SetHeight(int value)
{
    height = std::max(value, 0);
}

void Control::SetHidden(bool hide)
{
    if (hide)
        Hide();
    else
        Show(false);
}

void Control::Hide()
{
    hidden = true;
}

void Control::Show(bool raise)
{
    hidden = false;
    if (raise)
        BringToFront();
}

void Control::Disable()
{
    disabled = true;
}

void Control::Enable()
{
    disabled = false;
}

String Control::ToString() const
{
    return String::Format("(%dx%d, %dx%d)", int(left), int(top), int(width), int(height));
}

}
