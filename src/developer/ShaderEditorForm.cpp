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

ShaderEditorForm::ShaderEditorForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox),
      stages{{MakeControl<ToggleButton>("FragmentToggle", 0, 0, "Frag"), &ShaderSource::fragment},
             {MakeControl<ToggleButton>("VertexToggle", 0, 0, "Vert"), &ShaderSource::vertex},
             {MakeControl<ToggleButton>("GeometryToggle", 0, 0, "Geom"), &ShaderSource::geometry}},
      shaderList(MakeControl<DropDownBox>("ShaderDropdown", 0, 0, 272)), editor(MakeSourceEditor(width - 20)),
      applyButton(MakeControl<Button>("ApplyButton", 0, 0, "Apply"))
{
}

// Connects the buttons, and places them in a row above the editor.
void ShaderEditorForm::Connect()
{
    Form::Connect();
    SetText("Shaders");
    constexpr bool notify = false;
    stages[0].toggle->Check(notify);   // one stage is always selected

    const auto row = MakeControl<HorizontalLayout>();
    for (const Stage& stage : stages) {
        Listen(stage.toggle->changed, [this, &stage](auto, bool) { ShowStage(stage); });
        row->AddContent(MakeControl<FixedSizeLayout>(stage.toggle));
        row->AddContent(DefaultSpacer());
    }
    Listen(shaderList->changed, [this](auto, auto) {
        const auto self = SharedFromThisAs<ShaderEditorForm>();
        RunOnGuiThread("ShaderEditorForm::OnShaderSelected", [self] { self->OnShaderSelected(); });
    });
    Listen(applyButton->clicked, [this](auto) {
        const auto self = SharedFromThisAs<ShaderEditorForm>();
        PostAfterFrame([self] { self->Apply(); });   // Apply draws whole frames
    });
    row->AddContent(MakeControl<FixedSizeLayout>(shaderList));
    row->AddContent(DefaultSpacer());
    row->AddContent(applyButton);
    SetContent(PlaceEditorBelow(row, editor, width, height));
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

void ShaderEditorForm::OnShaderSelected()
{
    const String value = shaderList->GetSelectedValue();   // empty if nothing is selected
    const auto& definitions = GlobalShaderManager->Definitions();
    const int index = value.IsInteger() ? value.ToInt() : -1;
    const bool exists = index >= 0 && index < static_cast<int>(definitions.size());
    selected = exists ? definitions[index] : nullptr;
    ShowText();
}

// --- Stages

// Returns whether the editor shows the fragment, vertex or geometry shader.
const ShaderEditorForm::Stage& ShaderEditorForm::ShownStage() const
{
    for (const Stage& stage : stages)
        if (stage.toggle->GetState())
            return stage;
    return stages[0];   // for a moment, no toggle is on: the user has clicked on the one that was
}

// Selects the fragment, vertex or geometry shader. Changes in the editor are lost if they were not applied.
void ShaderEditorForm::ShowStage(const Stage& shown)
{
    for (const Stage& stage : stages)
        stage.toggle->SetState(&stage == &shown);   // a second click doesn't switch the toggle off
    const auto self = SharedFromThisAs<ShaderEditorForm>();
    RunOnGuiThread("ShaderEditorForm::ShowText", [self] { self->ShowText(); });
}

void ShaderEditorForm::ShowText()
{
    if (selected)
        editor->SetText(selected->source.*ShownStage().text);
}

// --- Apply

// Compiles the shaders with the text in the editor, and copies it to the clipboard. Compiling takes long and keeps the
// main loop from drawing, so a whole frame is drawn before it and after it.
void ShaderEditorForm::Apply()
{
    const auto settings = DrawSettings();
    const bool show2D = settings->Show2DView, show3D = settings->Show3DView;
    const auto document = Document.Get();
    constexpr bool update = true, render = true;
    if (document)
        document->DrawFrame(update, render);
    if (selected)
        Rebuild();
    SetClipboardText(editor->GetText());
    if (document)
        document->DrawFrame(update, render);
    // The two frames must not change which views are shown.
    settings->Show2DView = show2D;
    settings->Show3DView = show3D;
}

// Compiles the whole library, because other shaders may include the selected one. A header can't be compiled by itself.
void ShaderEditorForm::Rebuild()
{
    selected->source.*ShownStage().text = editor->GetText();
    GlobalShaderManager->CompileAll();
    const auto& shader = selected->shader;
    const bool isHeader = selected->type != ShaderManager::ShaderInfo::Full;
    if (!isHeader && shader && !shader->IsLinked())
        ShowMessageBox("Shader Init Error", selected->name + "\n\n" + shader->InfoLog());
}

}
