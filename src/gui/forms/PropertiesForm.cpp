#include "gui/forms/PropertiesForm.h"

#include "gui/layouts/Layouts.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/widgets/Label.h"

namespace osmara {

Property::Property(String name, String key, String value) : Panel(std::move(name), 0, 0, 700, 0)
{
    constexpr int keyWidth = 200, valueWidth = 500;   // longer texts are wrapped
    margin = 0;
    content = MakeControl<HorizontalLayout>();   // places the labels, so their position is 0 here
    content->AddChild(MakeControl<Label>("Key", 0, 0, keyWidth, std::move(key), Label::Right));
    content->AddChild(MakeControl<Label>("Value", 0, 0, valueWidth, std::move(value), Label::Left));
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

void PropertiesForm::Connect()
{
    Form::Connect();
    SetText("Properties");
    const auto scroller = MakeControl<ScrollingControl>("GridScroll", 0, 0, width, height);
    scroller->SetContent(grid);
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(scroller);
    SetContent(layout);
    layoutPause = std::make_unique<ControlGroup::LayoutPause>(grid);   // until the form is shown: see Show
}

void PropertiesForm::AddProperty(String key, String value)
{
    grid->AddProperty(std::move(key), std::move(value));
    if (!layoutPause)
        Relayout();
}

void PropertiesForm::Show(bool)
{
    layoutPause.reset();   // lays out the grid with all its rows
    Relayout();
    constexpr bool raise = true;
    Form::Show(raise);
}

}
