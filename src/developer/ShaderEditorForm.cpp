#include "developer/ShaderEditorForm.h"

#include "developer/SourceEditor.h"
#include "document/GLDocument.h"
#include "foundation/Clipboard.h"
#include "gl/view/DrawSettings.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/AfterFrame.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/TextBox.h"

namespace osmara {

constexpr int shaderListWidth = 272, scrollBarWidth = 20;

// Makes the controls. Each stage has a toggle, and the member of ShaderSource that the editor shows while it is on.
ShaderEditorForm::ShaderEditorForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox),
      stages{{MakeControl<ToggleButton>("FragmentToggle", 0, 0, "Frag"), &ShaderSource::fragment},
             {MakeControl<ToggleButton>("VertexToggle", 0, 0, "Vert"), &ShaderSource::vertex},
             {MakeControl<ToggleButton>("GeometryToggle", 0, 0, "Geom"), &ShaderSource::geometry}},
      shaderList(MakeControl<DropDownBox>("ShaderDropdown", 0, 0, shaderListWidth)),
      editor(MakeSourceEditor(width - scrollBarWidth)), applyButton(MakeControl<Button>("ApplyButton", 0, 0, "Apply"))
{
}

// Places the controls: a row with the toggles, the list and the button, and below it the editor.
void ShaderEditorForm::Connect()
{
    Form::Connect();
    SetText("Shaders");
    constexpr bool notify = false;
    stages[0].toggle->Check(notify);   // one stage is always selected
    ConnectSignals();

    const auto row = MakeControl<HorizontalLayout>();
    for (const Stage& stage : stages) {
        row->AddContent(MakeControl<FixedSizeLayout>(stage.toggle));
        row->AddContent(DefaultSpacer());
    }
    row->AddContent(MakeControl<FixedSizeLayout>(shaderList));
    row->AddContent(DefaultSpacer());
    row->AddContent(applyButton);
    SetContent(PlaceEditorBelow(row, editor, width, height));
}

// The signals arrive on the mouse input thread, but only the main thread may use the shaders.
void ShaderEditorForm::ConnectSignals()
{
    for (const Stage& stage : stages)
        Listen(stage.toggle->changed, [this, &stage](auto, bool) { ShowStage(stage); });
    Listen(shaderList->changed, [this](auto, auto) {
        const auto self = SharedFromThisAs<ShaderEditorForm>();
        RunOnGuiThread("ShaderEditorForm::OnShaderSelected", [self] { self->OnShaderSelected(); });
    });
    Listen(applyButton->clicked, [this](auto) {
        const auto self = SharedFromThisAs<ShaderEditorForm>();
        PostAfterFrame([self] { self->Apply(); });   // not in the middle of a frame, because Apply draws whole frames
    });
}

// Fills the list again after the shader library has changed. The value of an item is its shader's index in the library.
void ShaderEditorForm::OnUpdate()
{
    if (!GlobalShaderManager || listVersion == ShaderListVersion)
        return;
    listVersion = ShaderListVersion;
    shaderList->Clear();
    const auto& definitions = GlobalShaderManager->Definitions();
    const String noTooltip;
    for (size_t i = 0; i < definitions.size(); ++i)
        shaderList->AddItem({definitions[i]->name, String(i), noTooltip});
}

// Shows the shader that the user has selected. OnUpdate has given its item the shader's index in the library as value.
void ShaderEditorForm::OnShaderSelected()
{
    const String value = shaderList->GetSelectedValue();   // empty if nothing is selected
    const auto& definitions = GlobalShaderManager->Definitions();
    constexpr int none = -1;
    const int index = value.IsInteger() ? value.ToInt() : none;
    const bool exists = index >= 0 && index < static_cast<int>(definitions.size());
    selected = exists ? definitions[index] : nullptr;
    ShowText();
}

// --- Stages

// Returns the stage whose text the editor shows: the fragment, vertex or geometry shader. Its toggle is on.
const ShaderEditorForm::Stage& ShaderEditorForm::ShownStage() const
{
    for (const Stage& stage : stages)
        if (stage.toggle->GetState())
            return stage;
    // A click on the toggle that was on has switched it off, and ShowStage has not switched it on again yet.
    return stages[0];
}

// Called on the mouse input thread when the user clicks on the toggle of a stage: fragment, vertex or geometry shader.
// The editor then shows its text. Changes in the editor are lost if they were not applied.
void ShaderEditorForm::ShowStage(const Stage& clicked)
{
    // Exactly one toggle must be on. If the clicked one was on before, the click has switched it off.
    for (const Stage& stage : stages)
        stage.toggle->SetState(&stage == &clicked);
    const auto self = SharedFromThisAs<ShaderEditorForm>();
    RunOnGuiThread("ShaderEditorForm::ShowText", [self] { self->ShowText(); });
}

void ShaderEditorForm::ShowText()
{
    if (selected)
        editor->SetText(selected->source.*ShownStage().text);
}

// --- Apply

static void DrawWholeFrame()
{
    constexpr bool update = true, render = true;
    if (const auto document = Document.Get())
        document->DrawFrame(update, render);
}

// Compiles the shaders with the text in the editor, and copies this text to the clipboard. The main loop can't draw
// while the shaders are compiled, which takes long, so this draws a frame before and after it. Main thread, between two
// frames.
void ShaderEditorForm::Apply()
{
    const auto settings = DrawSettings();
    const bool show2D = settings->Show2DView, show3D = settings->Show3DView;
    DrawWholeFrame();
    if (selected)
        Rebuild(*selected);
    SetClipboardText(editor->GetText());
    DrawWholeFrame();
    // A frame also runs the waiting GUI tasks. If these have switched a view on or off, it is switched back.
    settings->Show2DView = show2D;
    settings->Show3DView = show3D;
}

// Shows the compiler's errors. Only "Full" definitions are compiled: a header is only included in others.
static void ShowErrors(const ShaderManager::ShaderInfo& definition)
{
    const bool isCompiled = definition.type == ShaderManager::ShaderInfo::Full;
    const auto& shader = definition.shader;
    if (isCompiled && shader && !shader->IsLinked())
        ShowMessageBox("Shader Init Error", definition.name + "\n\n" + shader->InfoLog());
}

// Replaces the source that the editor shows, and compiles the whole library, because other shaders may include this
// one.
void ShaderEditorForm::Rebuild(ShaderManager::ShaderInfo& definition)
{
    String& shownSource = definition.source.*ShownStage().text;   // of the fragment, vertex or geometry shader
    shownSource = editor->GetText();
    GlobalShaderManager->CompileAll();
    ShowErrors(definition);
}

}
