#include "gui/FormParts.h"

#include "gui/layouts/ScrollingControl.h"

namespace osmara {

std::shared_ptr<Label> MakeLabel(const String& name, int width, const String& text, int alignment,
                                 const String& tooltip)
{
    return WithTooltip(MakeControl<Label>(name, 0, 0, width, text, alignment), tooltip);
}

ControlPtr Captioned(const String& name, const String& caption, int captionWidth, const ControlPtr& control,
                     const ControlPtr& between)
{
    return Row({MakeLabel(name, captionWidth, caption, Label::Right), control}, between);
}

ControlPtr CaptionedValue(const String& name, const String& caption, int captionWidth, const ControlPtr& value)
{
    return Captioned(name, caption, captionWidth, MakeControl<FixedWidthLayout>(value), NullSpacer());
}

ControlPtr Scrolled(const String& name, const ControlPtr& list, int width, int height)
{
    const auto scroller = MakeControl<ScrollingControl>(name, 0, 0, width, height);
    scroller->SetContent(list);
    return MakeControl<StretchFullLayout>(scroller);
}

}
