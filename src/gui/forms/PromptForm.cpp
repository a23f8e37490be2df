#include "gui/forms/PromptForm.h"

#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/Label.h"

namespace osmara {

PromptForm::PromptForm(String name, Callback callback, String caption, String title, std::vector<String> answers)
    : QuestionForm(std::move(name), 0, 0, 0, 0, false), callback(std::move(callback)), caption(std::move(caption)),
      answers(std::move(answers))
{
    StoreText(std::move(title));
}

void PromptForm::Connect()
{
    Form::Connect();
    const auto column = MakeControl<VerticalLayout>();
    for (size_t i = 0; i < answers.size(); ++i) {
        const auto button = MakeControl<Button>("Button_" + String(i), 0, 0, answers[i]);
        button->clicked.connect([callback = callback, answer = answers[i]](auto) { callback(answer); });
        column->AddContent(button);
        column->AddContent(DoubleSpacer());
    }
    const auto label = MakeControl<Label>("LabelCaption", 0, 0, 600, caption, Label::Left);
    SetContent(MakeControl<RightPriorityLayout>(label, column, 4));
    CentreInWindow();
}

}
