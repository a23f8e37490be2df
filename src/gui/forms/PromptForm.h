#pragma once

#include "gui/forms/QuestionForm.h"

#include <functional>

namespace osmara {

// Asks the user to choose one of several answers, each a button. Its owner makes it for one question, puts it on the
// root, shows it, hides it at once in the callback (or a double click answers twice), and takes it off the root in a
// GUI task.
class PromptForm : public QuestionForm {
public:
    using Callback = std::function<void(String answer)>;   // on the mouse input thread

    PromptForm(String name, Callback callback, String caption, String title, std::vector<String> answers);
    void Connect() override;

private:
    const Callback callback;
    const String caption;
    const std::vector<String> answers;
};

}
