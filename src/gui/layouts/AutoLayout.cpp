#include "gui/layouts/AutoLayout.h"

#include <algorithm>

namespace osmara {

AutoLayout::AutoLayout(String name) : Control(std::move(name)) {}

void AutoLayout::AddContent(std::shared_ptr<Control> child)
{
    AddChild(std::move(child));
}

void AutoLayout::AttachTo(const std::shared_ptr<Control>& parent)
{
    for (const auto& child : GetChildren())
        child->AttachTo(parent);
}

// Only called if the layout itself was added to a control as a child. Normally only its widgets are.
void AutoLayout::Draw()
{
    DrawBorder(DefaultBorderColor);
}

void AutoLayout::Hide()
{
    for (const auto& child : GetChildren())
        child->Hide();
}

void AutoLayout::Show(bool raise)
{
    for (const auto& child : GetChildren())
        child->Show(raise);
}

void AutoLayout::Disable()
{
    for (const auto& child : GetChildren())
        child->Disable();
}

void AutoLayout::Enable()
{
    for (const auto& child : GetChildren())
        child->Enable();
}

int AutoLayout::GetWidth() const
{
    return MaxChildWidth();
}

int AutoLayout::GetHeight() const
{
    return MaxChildHeight();
}

int AutoLayout::MaxChildWidth() const
{
    int maxWidth = 0;
    for (const auto& child : GetChildren())
        maxWidth = std::max(maxWidth, child->GetWidth());
    return maxWidth;
}

int AutoLayout::MaxChildHeight() const
{
    int maxHeight = 0;
    for (const auto& child : GetChildren())
        maxHeight = std::max(maxHeight, child->GetHeight());
    return maxHeight;
}

int AutoLayout::SumChildWidths() const
{
    int sum = 0;
    for (const auto& child : GetChildren())
        sum += child->GetWidth();
    return sum;
}

int AutoLayout::SumChildHeights() const
{
    int sum = 0;
    for (const auto& child : GetChildren())
        sum += child->GetHeight();
    return sum;
}

}
