#pragma once

#include "gui/forms/Form.h"

#include <functional>

namespace osmara {

// Asks the user to choose one of several answers, each a button. Its owner makes it for one question, puts it on the
// root, shows it, hides it at once in the callback (or a double click answers twice), and takes it off the root in a
// GUI task.
class PromptForm : public Form {
public:
    using Callback = std::function<void(String answer)>;   // on the mouse input thread

    PromptForm(String name, Callback callback, String caption, String title, std::vector<String> answers);
    void Connect() override;
    void DrawOverlay() override { isSeen = true; }
    // No answer before the question has been on the screen: a click that came before was for something else.
    std::shared_ptr<Control> GetControlAt(const MouseEventArgs& event) override
    {
        return isSeen ? Form::GetControlAt(event) : shared_from_this();
    }

private:
    const Callback callback;
    const String caption;
    const std::vector<String> answers;
    Relaxed<bool> isSeen{false};
};

}
