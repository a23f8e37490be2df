#include "gui/forms/PromptForm.h"

#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/Label.h"

namespace osmara {

PromptForm::PromptForm(String name, Callback callback, String caption, String title, std::vector<String> answers)
    : QuestionForm(std::move(name), 0, 0, 0, 0, WithoutCloseBox), callback(std::move(callback)),
      caption(std::move(caption)), answers(std::move(answers))
{
    StoreText(std::move(title));
}

// A column with a button for each answer. A click passes the answer to the callback, and doesn't close the form.
static std::shared_ptr<Control> MakeAnswerButtons(const std::vector<String>& answers,
                                                  const PromptForm::Callback& callback)
{
    const auto column = MakeControl<VerticalLayout>();
    for (size_t i = 0; i < answers.size(); ++i) {
        const auto button = MakeControl<Button>("Button_" + String(i), 0, 0, answers[i]);
        button->clicked.connect([callback, answer = answers[i]](auto) { callback(answer); });
        column->AddContent(button);
        column->AddContent(DoubleSpacer());
    }
    return column;
}

// Arranges the form: the caption at the left, and the answers at the right.
void PromptForm::Connect()
{
    Form::Connect();
    constexpr int top = 0, left = 0,
                  captionWidth = 600;   // the layout places the caption, and longer lines are wrapped
    const auto label = MakeControl<Label>("LabelCaption", top, left, captionWidth, caption, Label::Left);
    constexpr int spacing = 4;
    SetContent(MakeControl<RightPriorityLayout>(label, MakeAnswerButtons(answers, callback), spacing));
    CentreInWindow();
}

}
