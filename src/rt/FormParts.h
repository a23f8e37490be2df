#pragma once

#include "gui/layouts/Arrange.h"
#include "gui/layouts/Panel.h"

namespace osmara {

class Form;
class ProgressBarForm;

// What the forms of this folder are built from.

ControlPtr Captioned(const String& name, const String& caption, int captionWidth, const ControlPtr& value);
ControlPtr Scrolled(const String& name, const ControlPtr& list);   // takes all the room that there is
void SetResizableContent(Form& form, const ControlPtr& content);

// A row of a list: no higher than its content, whatever room is left below it.
class ListRow : public Panel {
public:
    explicit ListRow(String name) : Panel(std::move(name), 0, 0, 0, 0) {}
    void SetBounds(int top, int left, int width, int) override { Panel::SetBounds(top, left, width, 0); }
};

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
