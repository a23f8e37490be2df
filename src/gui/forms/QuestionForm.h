#pragma once

#include "gui/forms/Form.h"

namespace osmara {

// A form that comes by itself, also under a hand at work. A click from before it was on the screen was meant for
// something else, and answers nothing.
class QuestionForm : public Form {
public:
    using Form::Form;
    void DrawOverlay() override;
    std::shared_ptr<Control> GetControlAt(const MouseEventArgs& event) override;   // no button before it takes clicks

protected:
    void AskAnew();   // main thread, like drawing
    bool IsSeen() const { return isDrawn; }

private:
    void TakeClicks();

    bool isDrawn = false;
    Relaxed<bool> takesClicks{false};
};

}
