#include "gui/ControlGroup.h"

#include "gui/layouts/Layouts.h"

#include <algorithm>

namespace osmara {

ControlGroup::ControlGroup(String name, int top, int left, int width, int height, bool direct,
                           std::shared_ptr<AutoLayout> layout)
    : Control(std::move(name), top, left, width, height), layout(std::move(layout)), direct(direct)
{
}

void ControlGroup::Add(const std::shared_ptr<Control>& member)
{
    if (!member)
        return;
    AddToLayout(member);
    member->AttachTo(shared_from_this());
    Relayout();
}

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
    if (batches == 0)
        Control::Relayout();
}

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
    layout->RemoveAllChildren();
    for (const auto& child : GetChildren())
        layout->AddChild(Stretched(child));
}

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
    ++group->batches;
}

ControlGroup::LayoutPause::~LayoutPause()
{
    --group->batches;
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
