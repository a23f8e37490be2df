#include "browser/ImportPrompt.h"

#include "gui/HeadControl.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/forms/PromptForm.h"
#include "gui/tasks/GuiTaskQueue.h"

#include <atomic>

namespace osmara {

namespace {

struct Question;
std::weak_ptr<Question> openQuestion;   // main thread; the form is owned by the root's list of children

struct Question : PromptForm {
    using PromptForm::PromptForm;

    // Makes the question modal again after a message or a context menu was closed.
    void OnUpdate() override
    {
        if (!CurrentPopup.Get() && !IsMessageShown())
            CurrentPopup.Set(shared_from_this());
    }

    // Removes the form for good. Also called when the user goes home, which hides all forms.
    void Hide() override
    {
        PromptForm::Hide();
        openQuestion.reset();
        CurrentPopup.Set(nullptr);
        if (const auto root = RootControl.Get())
            root->RemoveChild(shared_from_this());
    }

    std::vector<std::function<void()>> tasksAfterAnswer;
};

// Returns the tasks that have waited for the answer.
std::vector<std::function<void()>> CloseQuestion()
{
    const auto question = openQuestion.lock();
    if (!question)
        return {};
    question->Hide();
    return std::move(question->tasksAfterAnswer);
}

void HandleAnswer(const std::function<void(const String&)>& answered, const String& answer)
{
    const auto waitingTasks = CloseQuestion();
    answered(answer);
    for (const auto& task : waitingTasks)
        ImportPrompt::RunWhenAnswered(task);   // waits again if the task before this one has asked the next question
}

}

void ImportPrompt::Ask(String name, String title, String question, std::vector<String> answers,
                       std::function<void(const String& answer)> answered)
{
    // Called on the mouse input thread, and twice after a double click, which must not import twice.
    const auto onButton = [answered, wasAnswered = std::make_shared<std::atomic<bool>>()](const String& answer) {
        const bool isRepeated = wasAnswered->exchange(true);
        if (!isRepeated)
            PostToGuiThread("ImportPrompt::OnAnswer", [answered, answer] { HandleAnswer(answered, answer); });
    };
    RunOnGuiThread("ImportPrompt::Ask", [=] {
        const auto root = RootControl.Get();
        const bool isOtherQuestionOpen = !openQuestion.expired();
        if (!root || isOtherQuestionOpen)
            return;
        const auto prompt = MakeControl<Question>(name, onButton, question, title, answers);
        openQuestion = prompt;
        root->AddChild(prompt);
        constexpr bool raise = true;
        prompt->Show(raise);
        prompt->OnUpdate();   // makes the question modal at once
    });
}

void ImportPrompt::RunWhenAnswered(std::function<void()> task)
{
    if (const auto question = openQuestion.lock())
        question->tasksAfterAnswer.push_back(std::move(task));
    else
        task();
}

void ImportPrompt::AskImportMode(String name, String title, std::function<void(ImportMode)> import)
{
    static constexpr char append[] = "Append To Images", replace[] = "Replace All Images", cancel[] = "Cancel Import";
    const String question = "Please select the method you would like to use when importing this image set. \n\n"
                            "\"Append To Images\" appends the new series to the currently loaded images. (Select for "
                            "loading the same patient) \n"
                            "\"Replace All Images\" replaces all currently loaded series with the new images. (Select "
                            "for loading a new patient) \n"
                            "\"Cancel Import\" cancels loading the series.";
    const auto onAnswer = [import](const String& answer) {
        if (answer != cancel)
            import(answer == replace ? ImportMode::Replace : ImportMode::Append);
    };
    Ask(std::move(name), std::move(title), question, {append, replace, cancel}, onAnswer);
}

}
