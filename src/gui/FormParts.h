#pragma once

#include "gl/text/Font.h"
#include "gui/Drawing.h"
#include "gui/layouts/Arrange.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/Slider.h"

namespace osmara {

// What forms are put together from. A layout gives each part its place.

template <class T>
std::shared_ptr<T> WithTooltip(std::shared_ptr<T> control, const String& tooltip)
{
    control->SetTooltip(tooltip);
    return control;
}

// A PictureButton or PictureToggleButton of four by three lines of text.
template <class Kind = PictureButton>
std::shared_ptr<Kind> MakeToolButton(const String& name, const String& text, int picture, const String& tooltip = {},
                                     int pressedPicture = 0)
{
    const int line = GuiMetrics().GetLineHeight();
    return WithTooltip(
        MakeControl<Kind>(name, 0, 0, 4 * line, 3 * line, picture, pressedPicture ? pressedPicture : picture, text),
        tooltip);
}

// The same, but never narrower than its text with a little room: for the rows of the toolbar and "Controls".
template <class Kind = PictureButton>
std::shared_ptr<Kind> MakeFittedToolButton(const String& name, const String& text, int picture, const String& tooltip,
                                           int pressedPicture = 0)
{
    const auto button = MakeToolButton<Kind>(name, text, picture, tooltip, pressedPicture);
    const int room = GuiMetrics().GetLineHeight() / 2;   // with more the toolbar would not fit half of 1920 pixels
    button->width = std::max<int>(button->width, GuiMetrics().GetTextWidth(text) + room);
    return button;
}

// A Slider or IncrementalSlider from left to right.
template <class Kind = Slider>
std::shared_ptr<Slider> MakeSlider(const String& name, int width, const String& tooltip = {})
{
    return WithTooltip(MakeControl<Kind>(name, 0, 0, width, GuiMetrics().GetLineHeight(), true), tooltip);
}

std::shared_ptr<Label> MakeLabel(const String& name, int width, const String& text, int alignment = Label::Left,
                                 const String& tooltip = {});

// A row: a label that ends where the control begins. Captions of one width line the controls of a form up.
ControlPtr Captioned(const String& name, const String& caption, int captionWidth, const ControlPtr& control,
                     const ControlPtr& between = DefaultSpacer());

// The same without a gap, for a value that keeps its width.
ControlPtr CaptionedValue(const String& name, const String& caption, int captionWidth, const ControlPtr& value);

// The list with scroll bars, in all the room that there is.
ControlPtr Scrolled(const String& name, const ControlPtr& list, int width = 0, int height = 0);
}
