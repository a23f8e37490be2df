#pragma once

#include "gui/forms/QuestionForm.h"

#include <functional>

namespace osmara {

// Asks the user to choose one of several answers, each a button. Make a new form for each question, add it to the root
// and show it. After the answer, remove it from the root in a GUI task. Until then, a double click may call the
// callback twice.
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
