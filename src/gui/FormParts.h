#pragma once

#include "gl/text/Font.h"
#include "gui/Drawing.h"
#include "gui/layouts/Arrange.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"

namespace osmara {

// What the tools' forms are put together from.

template <class T>
std::shared_ptr<T> WithTooltip(std::shared_ptr<T> control, const String& tooltip)
{
    control->SetTooltip(tooltip);
    return control;
}

// A PictureButton or PictureToggleButton of four by three lines of text.
template <class T>
std::shared_ptr<T> MakeToolButton(const String& name, const String& text, int picture, int pressedPicture, const String& tooltip)
{
    const int line = GuiMetrics().GetLineHeight();
    return WithTooltip(MakeControl<T>(name, 0, 0, 4 * line, 3 * line, picture, pressedPicture, text), tooltip);
}

}
