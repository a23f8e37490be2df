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

    // Removes the form for good, so that the next question can be asked. Also called when the user goes home, which
    // hides all forms: then the question stays unanswered, and the tasks that wait for the answer are dropped.
    void Hide() override
    {
        PromptForm::Hide();
        openQuestion.reset();
        CurrentPopup.Set(nullptr);   // from now on, other controls get the mouse events again
        if (const auto root = RootControl.Get())
            root->RemoveChild(shared_from_this());
    }

    std::vector<std::function<void()>> tasksAfterAnswer;   // see RunWhenAnswered
};

using AnswerHandler = std::function<void(const String& answer)>;

// Closes the question first, because `answered` may ask the next one.
void HandleAnswer(const AnswerHandler& answered, const String& answer)
{
    std::vector<std::function<void()>> waitingTasks;
    if (const auto question = openQuestion.lock()) {
        waitingTasks = std::move(question->tasksAfterAnswer);
        question->Hide();
    }
    answered(answer);
    for (const auto& task : waitingTasks)
        ImportPrompt::RunWhenAnswered(task);   // waits again if the task before this one has asked the next question
}

// The buttons call this on the mouse input thread, and twice after a double click, which must not import twice.
AnswerHandler HandleOnlyFirstAnswer(const AnswerHandler& answered)
{
    return [answered, wasAnswered = std::make_shared<std::atomic<bool>>()](const String& answer) {
        const bool isRepeated = wasAnswered->exchange(true);
        if (!isRepeated)
            PostToGuiThread("ImportPrompt::OnAnswer", [answered, answer] { HandleAnswer(answered, answer); });
    };
}

void ShowQuestion(const std::shared_ptr<Question>& question, HeadControl& root)
{
    openQuestion = question;
    root.AddChild(question);
    constexpr bool raise = true;
    question->Show(raise);
    question->OnUpdate();   // makes the question modal at once
}

}

// While another question is open, this one is not asked, and `answered` is never called. Any thread.
void ImportPrompt::Ask(String name, String title, String question, std::vector<String> answers, AnswerHandler answered)
{
    RunOnGuiThread("ImportPrompt::Ask", [=, onButton = HandleOnlyFirstAnswer(answered)] {
        const auto root = RootControl.Get();
        const bool isOtherQuestionOpen = !openQuestion.expired();
        if (root && !isOtherQuestionOpen)
            ShowQuestion(MakeControl<Question>(name, onButton, question, title, answers), *root);
    });
}

// Runs the task at once if no question is open.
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
