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
    : Form(std::move(name), top, left, width, height, true),
      stages{{MakeControl<ToggleButton>("FragmentToggle", 0, 0, "Frag"), &ShaderSource::fragment},
             {MakeControl<ToggleButton>("VertexToggle", 0, 0, "Vert"), &ShaderSource::vertex},
             {MakeControl<ToggleButton>("GeometryToggle", 0, 0, "Geom"), &ShaderSource::geometry}},
      shaderList(MakeControl<DropDownBox>("ShaderDropdown", 0, 0, 272)), editor(MakeSourceEditor(width - 20)),
      applyButton(MakeControl<Button>("ApplyButton", 0, 0, "Apply"))
{
}

void ShaderEditorForm::Connect()
{
    Form::Connect();
    SetText("Shaders");
    stages[0].toggle->Check(false);
    const auto row = MakeControl<HorizontalLayout>();
    for (const Stage& stage : stages) {
        Listen(stage.toggle->changed, [this, &stage](auto, bool) { ShowStage(stage); });
        row->AddContent(MakeControl<FixedSizeLayout>(stage.toggle));
        row->AddContent(DefaultSpacer());
    }
    Listen(shaderList->changed, [this](auto, auto) {
        RunOnGuiThread("ShaderEditorForm::OnShaderSelected",
                       [self = SharedFromThisAs<ShaderEditorForm>()] { self->OnShaderSelected(); });
    });
    Listen(applyButton->clicked,
           [this](auto) { PostAfterFrame([self = SharedFromThisAs<ShaderEditorForm>()] { self->Apply(); }); });
    row->AddContent(MakeControl<FixedSizeLayout>(shaderList));
    row->AddContent(DefaultSpacer());
    row->AddContent(applyButton);
    SetContent(PlaceEditorBelow(row, editor, width, height));
}

void ShaderEditorForm::OnUpdate()
{
    if (!GlobalShaderManager || listVersion == ShaderListVersion)
        return;
    listVersion = ShaderListVersion;
    shaderList->Clear();
    const auto& definitions = GlobalShaderManager->Definitions();
    for (size_t i = 0; i < definitions.size(); ++i)
        shaderList->AddItem({definitions[i]->name, String(i), "", 0});
}

void ShaderEditorForm::OnShaderSelected()
{
    const String value = shaderList->GetSelectedValue();
    const auto& definitions = GlobalShaderManager->Definitions();
    const bool exists = value.IsInteger() && value.ToInt() >= 0 && value.ToInt() < static_cast<int>(definitions.size());
    selected = exists ? definitions[value.ToInt()] : nullptr;
    ShowText();
}

// --- Stages

const ShaderEditorForm::Stage& ShaderEditorForm::ShownStage() const
{
    for (const Stage& stage : stages)
        if (stage.toggle->GetState())
            return stage;
    return stages[0];
}

// Shows the text of a stage. Changes in the editor are lost if they were not applied.
void ShaderEditorForm::ShowStage(const Stage& shown)
{
    for (const Stage& stage : stages)
        if (&stage == &shown)
            stage.toggle->Check(false);
        else
            stage.toggle->Uncheck(false);
    RunOnGuiThread("ShaderEditorForm::ShowText", [self = SharedFromThisAs<ShaderEditorForm>()] { self->ShowText(); });
}

void ShaderEditorForm::ShowText()
{
    if (selected)
        editor->SetText(selected->source.*ShownStage().text);
}

// --- Apply

void ShaderEditorForm::Apply()
{
    const auto settings = DrawSettings();
    const bool show2D = settings->Show2DView, show3D = settings->Show3DView;
    const auto document = Document.Get();
    if (document)
        document->DrawFrame(true, true);
    if (selected)
        Rebuild();
    SetClipboardText(editor->GetText());
    if (document)
        document->DrawFrame(true, true);
    settings->Show2DView = show2D;
    settings->Show3DView = show3D;
}

void ShaderEditorForm::Rebuild()
{
    selected->source.*ShownStage().text = editor->GetText();
    GlobalShaderManager->CompileAll();
    const auto& shader = selected->shader;
    if (selected->type == ShaderManager::ShaderInfo::Full && shader && !shader->IsLinked())
        ShowMessageBox("Shader Init Error", selected->name + "\n\n" + shader->InfoLog());
}

}
