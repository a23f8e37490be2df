#include "gui/forms/PropertiesForm.h"

#include "gui/layouts/Layouts.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/widgets/Label.h"

namespace osmara {

constexpr int propertyKeyWidth = 200, propertyValueWidth = 500;   // GUI pixels; longer texts are wrapped

// A row with two labels, which its layout places beside one another.
Property::Property(String name, String key, String value)
    : Panel(std::move(name), 0, 0, propertyKeyWidth + propertyValueWidth, 0)
{
    margin = 0;
    content = MakeControl<HorizontalLayout>();
    content->AddChild(MakeControl<Label>("Key", 0, 0, propertyKeyWidth, std::move(key), Label::Right));
    content->AddChild(MakeControl<Label>("Value", 0, 0, propertyValueWidth, std::move(value), Label::Left));
}

void Property::Connect()
{
    Panel::Connect();
    content->AttachTo(shared_from_this());
    Relayout();
}

void Property::SetBounds(int newTop, int newLeft, int, int)
{
    Panel::SetBounds(newTop, newLeft, content->GetWidth(), content->GetHeight());
}

PropertiesGrid::PropertiesGrid(String name, int top, int left, int width, int height)
    : VerticalControlGroup(std::move(name), top, left, width, height, Direct)
{
}

void PropertiesGrid::Connect()
{
    VerticalControlGroup::Connect();
    Reset();
}

void PropertiesGrid::Reset()
{
    ClearChildren();
    AddProperty("Property", "Value");
}

void PropertiesGrid::AddProperty(String key, String value)
{
    AddAsChild(MakeControl<Property>("Property_" + String(rows++), std::move(key), std::move(value)));
}

PropertiesForm::PropertiesForm(String name, int top, int left)
    : Form(std::move(name), top, left, 400, 750, WithCloseBox),
      grid(MakeControl<PropertiesGrid>("PropertiesGrid", 0, 0, width, height))
{
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

// Makes the scrollable grid, to which AddProperty adds rows. Until the form is shown, the grid's layout is paused:
// otherwise each new row would place all rows again. Show ends the pause.
void PropertiesForm::Connect()
{
    Form::Connect();
    SetText("Properties");
    const auto scroller = MakeControl<ScrollingControl>("GridScroll", 0, 0, width, height);
    scroller->SetContent(grid);
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(scroller);
    SetContent(layout);
    layoutPause = std::make_unique<ControlGroup::LayoutPause>(grid);
}

void PropertiesForm::AddProperty(String key, String value)
{
    grid->AddProperty(std::move(key), std::move(value));
    if (!layoutPause)
        Relayout();
}

// Places all rows that were added since Connect, which has paused the layout, and shows the form. It always comes to
// the front, whatever the caller has passed.
void PropertiesForm::Show(bool)
{
    layoutPause.reset();
    Relayout();
    constexpr bool raise = true;
    Form::Show(raise);
}

}
