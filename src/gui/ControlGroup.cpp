#include "gui/ControlGroup.h"

#include "gui/layouts/Layouts.h"

#include <algorithm>

namespace osmara {

ControlGroup::ControlGroup(String name, int top, int left, int width, int height, bool direct,
                           std::shared_ptr<AutoLayout> layout)
    : Control(std::move(name), top, left, width, height), layout(std::move(layout)), direct(direct)
{
}

// Adds a member at the end of the row or column. Of a layout, only the widgets in it become children of the group.
void ControlGroup::Add(const std::shared_ptr<Control>& member)
{
    if (!member)
        return;
    AddToLayout(member);
    member->AttachTo(shared_from_this());
    Relayout();
}

// Like Add, but a layout becomes a child itself, instead of the widgets in it.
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

// Sorts the children with sortFunction. Without one, they keep the order in which they were added. `layout` places the
// members in the order of its own list, which must therefore be sorted, too.
void ControlGroup::Sort()
{
    MutexLock guard(lock);
    if (!sortFunction)
        return;
    SortChildren(sortFunction);
    if (direct)
        layout->SortChildren(sortFunction);   // its list contains the children themselves
    else
        RefillLayout();   // its list contains a layout around each child
}

// The list of `layout` contains a stretching layout around each child. sortFunction can't compare these, so they are
// made again, in the order of the children.
void ControlGroup::RefillLayout()
{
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
