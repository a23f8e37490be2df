#include "gui/ControlGroup.h"

#include "gui/layouts/Layouts.h"

#include <algorithm>

namespace osmara {

ControlGroup::ControlGroup(String name, int top, int left, int width, int height, bool direct,
                           std::shared_ptr<AutoLayout> layout)
    : Control(std::move(name), top, left, width, height), layout(std::move(layout)), direct(direct)
{
}

// Attaching a layout adds only the widgets in it as children. For any other control, this does the same as AddAsChild.
void ControlGroup::Add(const std::shared_ptr<Control>& member)
{
    if (!member)
        return;
    AddToLayout(member);
    member->AttachTo(shared_from_this());
    Relayout();
}

// Unlike Add, this makes even a layout itself a child of the group.
void ControlGroup::AddAsChild(const std::shared_ptr<Control>& member)
{
    if (!member)
        return;
    AddToLayout(member);
    AddChild(member);
    Relayout();
}

void ControlGroup::AddToLayout(const std::shared_ptr<Control>& member)
{
    layout->AddChild(direct ? member : Stretched(member));
}

void ControlGroup::SetSortFunction(Order order)
{
    MutexLock guard(lock);
    sortFunction.swap(order);
}

void ControlGroup::ClearChildren()
{
    layout->ClearChildren();
    Control::ClearChildren();
    Relayout();
}

void ControlGroup::Relayout()
{
    if (layoutPauses == 0)
        Control::Relayout();
}

// Brings the children, and the members of the layout, into the order of sortFunction. Without one, they keep the order
// in which they were added.
void ControlGroup::Sort()
{
    MutexLock guard(lock);
    if (!sortFunction)
        return;
    SortChildren(sortFunction);
    if (direct) {
        layout->SortChildren(sortFunction);
        return;
    }
    // The layout contains a stretching layout around each child. These can't be compared, so they are made again.
    layout->RemoveAllChildren();
    for (const auto& child : GetChildren())
        layout->AddChild(Stretched(child));
}

// The given size is what is available. Afterwards, the group is as large as its contents.
void ControlGroup::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    Sort();
    Control::SetBounds(newTop, newLeft, newWidth, newHeight);
    PlaceLayout(newWidth, newHeight);
    width = layout->width;
    height = layout->height;
}

int ControlGroup::GetWidth() const
{
    return layout->GetWidth();
}

int ControlGroup::GetHeight() const
{
    return layout->GetHeight();
}

ControlGroup::LayoutPause::LayoutPause(std::shared_ptr<ControlGroup> newGroup) : group(std::move(newGroup))
{
    ++group->layoutPauses;
}

ControlGroup::LayoutPause::~LayoutPause()
{
    --group->layoutPauses;
    group->Relayout();
}

HorizontalControlGroup::HorizontalControlGroup(String name, int top, int left, int width, int height, bool direct)
    : ControlGroup(std::move(name), top, left, width, height, direct, MakeControl<HorizontalLayout>())
{
}

std::shared_ptr<Control> HorizontalControlGroup::Stretched(const std::shared_ptr<Control>& member) const
{
    return MakeControl<StretchVerticalLayout>(member);
}

void HorizontalControlGroup::PlaceLayout(int newWidth, int newHeight)
{
    layout->SetBounds(0, 0, newWidth, direct ? std::max(newHeight, layout->MaxChildHeight()) : newHeight);
}

VerticalControlGroup::VerticalControlGroup(String name, int top, int left, int width, int height, bool direct)
    : ControlGroup(std::move(name), top, left, width, height, direct, MakeControl<VerticalLayout>())
{
}

std::shared_ptr<Control> VerticalControlGroup::Stretched(const std::shared_ptr<Control>& member) const
{
    return MakeControl<StretchHorizontalLayout>(member);
}

void VerticalControlGroup::PlaceLayout(int newWidth, int newHeight)
{
    layout->SetBounds(0, 0, direct ? std::max(newWidth, layout->MaxChildWidth()) : newWidth, newHeight);
}

}
