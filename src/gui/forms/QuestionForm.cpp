#include "gui/forms/QuestionForm.h"

#include "gui/BindWeak.h"
#include "gui/tasks/GuiTaskQueue.h"

#include <utility>

namespace osmara {

// The main loop hears of clicks between the frames: also of those that were made while this one was drawn, which may
// take a second. So the buttons take them from the next one on.
void QuestionForm::DrawOverlay()
{
    if (!std::exchange(isDrawn, true))
        PostToGuiThread("QuestionForm::TakeClicks", BindWeak(this, &QuestionForm::TakeClicks));
}

void QuestionForm::TakeClicks()
{
    takesClicks = isDrawn;
}

std::shared_ptr<Control> QuestionForm::GetControlAt(const MouseEventArgs& event)
{
    return takesClicks ? Form::GetControlAt(event) : shared_from_this();
}

void QuestionForm::AskAnew()
{
    takesClicks = isDrawn = false;
}

}
