#include "browser/OpenPrompt.h"

#include "gui/HeadControl.h"
#include "gui/forms/PromptForm.h"
#include "gui/tasks/GuiTaskQueue.h"

#include <atomic>

namespace osmara {

namespace {

std::weak_ptr<PromptForm> open;   // main thread; the root's list of children decides when the form goes

void Close()
{
    const auto prompt = std::exchange(open, {}).lock();
    if (!prompt)
        return;
    prompt->Hide();
    OpenPopup.Set(nullptr);
    if (const auto root = RootControl.Get())
        root->RemoveChild(prompt);
}

}

void OpenPrompt::Ask(String name, String title, String question, std::vector<String> answers,
                     std::function<void(const String& answer)> answered)
{
    RunOnGuiThread("OpenPrompt::Ask", [=] {
        const auto root = RootControl.Get();
        if (!root || !open.expired())
            return;
        const auto onButton = [answered, isAnswered = std::make_shared<std::atomic<bool>>()](const String& answer) {
            if (isAnswered->exchange(true))
                return;   // a double click must not import twice
            PostToGuiThread("OpenPrompt::OnAnswer", [answered, answer] {
                Close();
                answered(answer);
            });
        };
        const auto prompt = MakeControl<PromptForm>(name, onButton, question, title, answers);
        open = prompt;
        OpenPopup.Set(prompt);
        root->AddChild(prompt);
        prompt->Show(true);
    });
}

void OpenPrompt::AskImportMode(String name, String title, std::function<void(ImportMode)> import)
{
    static constexpr char append[] = "Append To Images", replace[] = "Replace All Images", cancel[] = "Cancel Import";
    const String question = "Please select the method you would like to use when importing this image set. \n\n"
                            "\"Append To Images\" appends the new series to the currently loaded images. (Select for "
                            "loading the same patient) \n"
                            "\"Replace All Images\" replaces all currently loaded series with the new images. (Select "
                            "for loading a new patient) \n"
                            "\"Cancel Import\" cancels loading the series.";
    Ask(std::move(name), std::move(title), question, {append, replace, cancel}, [import](const String& answer) {
        if (answer != cancel)
            import(answer == replace ? ImportMode::Replace : ImportMode::Append);
    });
}

}
