#include "developer/FBOPreviewForm.h"

#include "gl/GLScopes.h"
#include "gl/textures/FrameBufferObject.h"
#include "gui/ControlClip.h"
#include "gui/Drawing.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/DropDownBox.h"
#include "views/RawTexture.h"

#include <GL/glew.h>

namespace osmara {

// --- The picture

// Draws one layer of the selected framebuffer, stretched over the whole control, on black.
void FBOPreview::Draw()
{
    SetGuiColor(Color::Black);
    FillBox(0, 0, width, height);
    DrawBorder(DefaultBorderColor);
    // The framebuffer may have lost layers since the user has chosen one.
    if (!target || layer >= target->Count())
        return;

    GLAttribScope clip;   // ends at the end of this function
    BeginScissor(clip, shared_from_this());
    const PushedAttributes savedAttributes(GL_ALL_ATTRIB_BITS);
    PrepareToDrawTexture(isBlended);
    glEnable(target->Target());
    if (showsDepth)
        target->DrawDepthTexture(layer, 0, 0, width, height);
    else
        target->DrawColorTexture(layer, 0, 0, width, height);
    constexpr unsigned noTexture = 0;
    glBindTexture(target->Target(), noTexture);
}

// --- The form

// Makes the controls. Connect then places them, and gives the preview all the remaining space.
FBOPreviewForm::FBOPreviewForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox),
      targetList(MakeControl<DropDownBox>("FBO_DropDown", 0, 0, 250)),
      layerList(MakeControl<DropDownBox>("FBO_Selection", 0, 0, 50)),
      depthToggle(MakeControl<ToggleButton>("FBO_ShowDepth", 0, 0, "Depth")),
      blendToggle(MakeControl<ToggleButton>("FBO_ShowBlend", 0, 0, "Blend")),
      preview(MakeControl<FBOPreview>("FBO_Preview", 0, 0, 0, 0))
{
}

void FBOPreviewForm::Connect()
{
    Form::Connect();
    SetText("Framebuffers");
    depthToggle->Bind(preview->showsDepth);
    blendToggle->Bind(preview->isBlended);
    // The signals arrive on the mouse input thread, but only the main thread may use the preview.
    Listen(targetList->changed, [this](auto, const String& targetName) {
        const auto self = SharedFromThisAs<FBOPreviewForm>();
        RunOnGuiThread("FBOPreviewForm::SelectTarget", [self, targetName] { self->SelectTarget(targetName); });
    });
    Listen(layerList->changed, [this](auto, const String& layerNumber) {
        const int layer = layerNumber.ToInt();
        RunOnGuiThread("FBOPreviewForm::SelectLayer", [control = preview, layer] { control->layer = layer; });
    });

    SetContent(MakeLayout());
}

// A row with the lists and the toggles, and below it the preview.
std::shared_ptr<Control> FBOPreviewForm::MakeLayout()
{
    const auto row = MakeControl<HorizontalLayout>();
    for (const std::shared_ptr<Control>& control :
         {ControlPtr(targetList), ControlPtr(layerList), ControlPtr(depthToggle)}) {
        row->AddContent(MakeControl<FixedSizeLayout>(control));
        row->AddContent(DefaultSpacer());
    }
    row->AddContent(MakeControl<FixedSizeLayout>(blendToggle));

    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(row);
    layout->AddContent(DefaultSpacer());
    layout->AddContent(MakeControl<StretchFullLayout>(preview));
    return layout;
}

void FBOPreviewForm::OnUpdate()
{
    if (targetList->GetItemCount() == 0)
        ListTargets();
}

// Lists the framebuffers that exist now. The list then shows the first of them.
void FBOPreviewForm::ListTargets()
{
    targetList->Clear();
    for (const String& targetName : FrameBufferObjects.Names())
        targetList->AddItem(targetName);
    constexpr bool notify = false;
    targetList->SelectFirst(notify);
}

// Shows the first layer of the framebuffer that the user has chosen, and lists its layers.
void FBOPreviewForm::SelectTarget(const String& targetName)
{
    // There may be new framebuffers by now. After this, the list no longer displays the user's choice, but its first
    // entry.
    ListTargets();
    layerList->Clear();
    const auto target = targetName.empty() ? nullptr : FindFrameBufferObject(targetName).lock();
    if (!target)
        return;
    preview->target = target;
    preview->layer = 0;
    for (int layer = 0; layer < target->Count(); ++layer)
        layerList->AddItem(String(layer));
}

}
