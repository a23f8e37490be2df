#pragma once

#include "gui/layouts/Arrange.h"

namespace osmara {

class Form;
class ProgressBarForm;

// What the forms of this folder are built from.

ControlPtr Captioned(const String& name, const String& caption, int captionWidth, const ControlPtr& value);
ControlPtr Scrolled(const String& name, const ControlPtr& list);   // takes all the room that there is
void SetResizableContent(Form& form, const ControlPtr& content);

// A progress window in the middle of the screen, for as long as this lives. Any thread.
class ShownProgress {
public:
    ShownProgress(const String& name, const String& message, int total = 0);
    ProgressBarForm* operator->() const { return form.get(); }

private:
    const std::shared_ptr<ProgressBarForm> form;
    const ScopedChildControl shown;
};

}
