#include "gui/demo/Forms.h"

#include "foundation/Paths.h"
#include "gui/forms/FileDialog.h"
#include "gui/forms/LoadForm.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/forms/MinimalForm.h"
#include "gui/forms/ProgressBarForm.h"
#include "gui/forms/PromptForm.h"
#include "gui/forms/PropertiesForm.h"
#include "gui/forms/SaveForm.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/Workers.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/ColorControls.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/TextBox.h"

#include <chrono>
#include <fstream>
#include <thread>

namespace osmara {

using Tell = std::function<void(const String&)>;

static void AddTyping(HeadControl& root, const Tell& tell)
{
    const auto column = MakeControl<VerticalLayout>();
    const auto add = [&](const std::shared_ptr<TextBox>& box, int height, const char* text) {
        box->changed.connect([tell](const std::shared_ptr<TextBox>& sender, const String& now) {
            tell(sender->name + ": " + now.ReplaceAll("\n", "/"));
        });
        box->SetBounds(0, 0, 300, height);
        box->SetText(text);
        column->AddContent(MakeControl<FixedSizeLayout>(box));
        column->AddContent(DefaultSpacer());
    };
    add(MakeControl<TextBox>("Line", 0, 0, 300, false, false, 0), 0, "left lung");
    add(MakeControl<PasswordBox>("Password", 0, 0, 300), 0, "secret");
    add(MakeControl<TextBox>("Lines", 0, 0, 300, true, false, 0), 60, "One\n\tTwo");
    add(MakeControl<TextBox>("Wrapped", 0, 0, 300, true, true, 0), 100,
        "The first paragraph is longer than the box is wide.\n\nThe last one is what a click must find, word for "
        "word.");

    const auto choice = MakeControl<DropDownBox>("Choice", 0, 0, 300);
    for (const char* organ : {"Brain", "Heart", "Left lung", "Right lung", "Liver"})
        choice->AddItem({organ, String(organ).ToLower(), String("Shows the ") + String(organ).ToLower(), 0});
    choice->SelectFirst(false);
    choice->changed.connect([tell](auto, const String& value) { tell("Choice: " + value); });
    column->AddContent(choice);

    const auto form = MakeControl<Form>("Typing", 400, 30, 320, 0, true);
    form->SetText("Typing");
    form->resizableRight = form->resizableBottom = true;
    form->SetContent(column);
    root.AddChild(form);
    form->Show(true);
}

static void AddTools(HeadControl& root, const Tell& tell)
{
    const auto row = MakeControl<VerticalLayout>();
    row->AddContent(MakeControl<Label>("Text", 0, 0, 120, "Leave me alone for a second and I am gone.", 0));
    const auto selector = MakeControl<ColorSelector>("Color", 0, 0, 60, 20, Color(255, 128, 0));
    selector->ColorChanged.connect([tell](auto, const Color& now) { tell("Color " + ToHex(now)); });
    row->AddContent(MakeControl<FixedSizeLayout>(selector));

    const auto tools = MakeControl<MinimalForm>("Tools", 420, 700, 160, 60);
    tools->SetText("Tools");
    tools->SetContent(row);
    tools->SetDockSide(MinimalForm::DockedRight);
    root.AddChild(tools);
    tools->Show(true);
}

// --- What the buttons do

static void Ask(const Tell& tell)
{
    PostBackgroundRegularTask("Demo::Ask", [tell] {
        ShowMessageBox("Question", "Does this worker get an answer?", YesButton | NoButton,
                       [tell](int answer) { tell("Answer " + String(answer)); });
    });
}

static void ShowProgress(const Tell& tell)
{
    PostBackgroundRegularTask("Demo::ShowProgress", [tell] {
        const auto progress = MakeControl<ProgressBarForm>("DemoProgressBarForm", 300, 400);
        const ScopedChildControl shown(RootControl.Get()->GetChildren()[0], progress);   // any parent will do
        progress->SetMessage("Counting to eight");
        progress->Start(8);
        for (int i = 0; i < 8 && !ProgramIsEnding(); ++i) {
            tell("Step " + String(i));
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            progress->Step();
        }
        tell("Done");
    });
}

static void ChooseFolder(const Tell& tell)
{
    static const auto dialog =
        std::make_shared<OpenFolderDialog>([tell](const String& path) { tell("Folder " + path); });
    dialog->Start();
}

static void ShowPrompt(const Tell& tell)
{
    const auto root = RootControl.Get();
    static std::shared_ptr<PromptForm> prompt;
    prompt = MakeControl<PromptForm>(
        "Prompt",
        [tell](const String& answer) {
            prompt->Hide();
            tell("Prompt: " + answer);
            PostToGuiThread("Demo::ClosePrompt", [] { RootControl.Get()->RemoveChild(prompt); });
        },
        "Append To Images: adds the series to what is shown.\nReplace All Images: puts it in their place.",
        "Series Import", std::vector<String>{"Append To Images", "Replace All Images", "Cancel Import"});
    root->AddChild(prompt);
    prompt->Show(true);
}

static void ShowProperties(const Tell&)
{
    const auto form = MakeControl<PropertiesForm>("Properties", 50, 50);
    for (int i = 1; i <= 40; ++i)
        form->AddProperty("Attribute " + String(i), i % 5 ? "Value" : String(120, 'v') + " is a long one");
    RootControl.Get()->AddChild(form);
    form->Show(true);
}

static void ShowLoadForm(const Tell&)
{
    LoadFormInstance.Get()->Show(true);
}
static void ShowSaveForm(const Tell&)
{
    SaveFormInstance.Get()->Show(true);
}

static void RegisterFileTypes(const Tell& tell)
{
    for (const auto& [name, extension] : {std::pair("Draw Tools", ".draw"), std::pair("Hierarchy", ".info")}) {
        const auto load = [tell](const String& path) {
            tell("Load " + path);
            return FileExists(path) ? FileStep([] { return true; }) : FileStep();
        };
        LoadFormInstance.Get()->AddLoadType(name, "This loads from a file.", extension, load, load);
        SaveFormInstance.Get()->AddSaveType(name, "This saves to a file.", extension, [tell](const String& path) {
            return [tell, path] {
                tell("Save " + path);
                return bool(std::ofstream(NativePath(path)) << "saved by the demonstration\n");
            };
        });
    }
}

void AddForms(HeadControl& root, Tell tell)
{
    RegisterFileTypes(tell);
    const struct {
        const char* text;
        void (*action)(const Tell&);
    } rows[] = {{"Ask", Ask},
                {"Progress", ShowProgress},
                {"Load", ShowLoadForm},
                {"Save", ShowSaveForm},
                {"Folder", ChooseFolder},
                {"Prompt", ShowPrompt},
                {"Properties", ShowProperties}};
    const auto column = MakeControl<VerticalLayout>();
    for (const auto& row : rows) {
        const auto button = MakeControl<Button>(row.text, 0, 0, row.text);
        button->clicked.connect([tell, action = row.action](auto) { action(tell); });
        column->AddContent(button);
        column->AddContent(DoubleSpacer());
    }
    const auto form = MakeControl<Form>("Forms", 440, 400, 0, 0, false);
    form->SetText("Forms");
    form->SetContent(column);
    root.AddChild(form);
    form->Show(true);

    AddTyping(root, tell);
    AddTools(root, tell);
}

}
