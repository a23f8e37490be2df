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

// The caption is at the left, and the answers are a column of buttons at the right. The callback isn't connected with
// Listen, because it doesn't use this form.
void PromptForm::Connect()
{
    Form::Connect();
    const auto buttonColumn = MakeControl<VerticalLayout>();
    for (size_t i = 0; i < answers.size(); ++i) {
        const auto button = MakeControl<Button>("Button_" + String(i), 0, 0, answers[i]);
        button->clicked.connect([callback = callback, answer = answers[i]](auto) { callback(answer); });
        buttonColumn->AddContent(button);
        buttonColumn->AddContent(DoubleSpacer());
    }
    constexpr int captionWidth = 600, spacing = 4;
    const auto label = MakeControl<Label>("LabelCaption", 0, 0, captionWidth, caption, Label::Left);
    SetContent(MakeControl<RightPriorityLayout>(label, buttonColumn, spacing));
    CentreInWindow();
}

}
