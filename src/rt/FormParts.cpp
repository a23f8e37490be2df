#include "rt/FormParts.h"

#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/ProgressBarForm.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/widgets/Label.h"

namespace osmara {

ControlPtr Captioned(const String& name, const String& caption, int captionWidth, const ControlPtr& value)
{
    return Row(
        {MakeControl<Label>(name, 0, 0, captionWidth, caption, Label::Right), MakeControl<FixedWidthLayout>(value)},
        NullSpacer());
}

ControlPtr Scrolled(const String& name, const ControlPtr& list)
{
    const auto scroller = MakeControl<ScrollingControl>(name, 0, 0, 0, 0);
    scroller->SetContent(list);
    return MakeControl<StretchFullLayout>(scroller);
}

void SetResizableContent(Form& form, const ControlPtr& content)
{
    form.SetContent(content);
    form.resizableLeft = form.resizableRight = form.resizableTop = form.resizableBottom = true;
}

ShownProgress::ShownProgress(const String& name, const String& message, int total)
    : form(MakeControl<ProgressBarForm>(name, GuiHeight() / 2, GuiWidth() / 2 - GuiWidth() / 8)),
      shown(RootControl.Get(), form)
{
    form->SetMessage(message);
    form->Start(total);
}

}
