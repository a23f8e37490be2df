#include "gui/layouts/Panel.h"

#include "gui/layouts/Layouts.h"
#include "gui/widgets/Menu.h"

#include <algorithm>

namespace osmara {

Panel::Panel(String name, int top, int left, int width, int height) : Control(std::move(name), top, left, width, height)
{
    drawBorder = true;
    borderColor = FrameGrey;
}

// Puts the control into the panel. If the control is a layout, its widgets become children of the panel. Call this only
// once: it doesn't remove an earlier control.
void Panel::SetContent(const std::shared_ptr<Control>& control)
{
    if (!content)
        content = MakeControl<VerticalLayout>();
    content->AddChild(control);
    content->AttachTo(shared_from_this());
    Relayout();
}

bool Panel::HitTest(const MouseEventArgs& event) const
{
    return Control::HitTest(event) || (!hidden && AnyChildHit(event));
}

// Makes the panel at least as large as its content and the margins around it.
void Panel::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    if (!content) {
        Control::SetBounds(newTop, newLeft, newWidth, newHeight);
        return;
    }
    const int margins = 2 * margin;
    SetTop(newTop);
    SetLeft(newLeft);
    SetWidth(std::max(newWidth, content->GetWidth() + margins));
    SetHeight(std::max(newHeight, content->GetHeight() + margins));
    content->SetBounds(margin, margin, width - margins, height - margins);
    // The content may have taken more than it was offered.
    width = std::max<int>(width, content->width + margins);
    height = std::max<int>(height, content->height + margins);
}

int Panel::GetWidth() const
{
    return content ? content->GetWidth() + 2 * margin : int(width);
}

int Panel::GetHeight() const
{
    return content ? content->GetHeight() + 2 * margin : int(height);
}

void Panel::OnRightClick(MouseEventArgs& event)
{
    if (!event.handled && !contextMenuDisabled && contextMenu)
        contextMenu->Show(true);
}

}
