#include "registration/DeformationForm.h"

#include "foundation/VectorText.h"
#include "gui/FormParts.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/RunGuarded.h"
#include "gui/tasks/Workers.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/Slider.h"
#include "registration/Imprint.h"
#include "structures/ElementManager.h"
#include "template/DataSynk.h"
#include "template/MeshState.h"
#include "volume/VolumeTexture.h"

namespace osmara {
namespace {

constexpr int LabelWidth = 150;

// Both tools write the same meshes. Main thread.
bool IsImprinting = false;
std::weak_ptr<BasicVolumeTexture> ImprintedGrid;   // that the meshes were made by, as it was then

ControlPtr MakeSliderRow(const char* labelName, const char* text, const ControlPtr& slider)
{
    return Stretched(Captioned(labelName, text, LabelWidth, Stretched(slider)));
}

}

DeformationForm::DeformationForm(String name, int top, int left, int width, int height, Texts texts)
    : Form(std::move(name), top, left, width, height, true),
      massEffect(MakeSlider("Amplitude", 0, "This controls how much mass effect the displacement exhibits.")),
      infiltration(MakeSlider("Infiltration", 0, "This controls how much infiltration the displacement exhibits.")),
      texts(std::move(texts)), onOff(MakeToolButton<PictureToggleButton>("EnableDisplacement", "On/Off", 195, "", 194)),
      preview(
          MakeToolButton<PictureToggleButton>("ToggleView", "Preview", 193, "Toggle visibility of the deformation.")),
      resetButton(MakeToolButton("ButtonReset", "Reset", 172, "Clear the current Deform Location."))
{
}

void DeformationForm::Connect()
{
    Form::Connect();
    SetText(texts.title);
    massEffect->Bind(massEffectValue, 0, 0, 1);
    infiltration->Bind(infiltrationValue, 0, 0, 0.03125f);
    Listen(BodyAreaClosed, [this] { OnBodyAreaClosed(); });

    SetContent(Column({MakeButtonRow(), MakeSliderRow("LabelAmplitude", "Mass Effect: ", massEffect),
                       MakeSliderRow("LabelSlopeEdge", "Infiltration: ", infiltration),
                       Stretched(MakeControl<Label>("LabelDescription", 0, 0, 0, texts.help, Label::Left))}));
    Relayout();   // the text's height is known only now
}

std::shared_ptr<Control> DeformationForm::MakeButtonRow()
{
    const auto stamp = MakeToolButton("ButtonStamp", "Imprint", 198,
                                      "Imprints the deformation onto the Template, allowing for interaction.");
    onOff->Check(false);
    Listen(resetButton->clicked, [this](auto) { OnReset(); });
    Listen(preview->changed, [this](auto, bool) { Post("OnPreviewToggled", &DeformationForm::OnPreviewToggled); });
    Listen(stamp->clicked, [this](auto) { Post("OnStamp", &DeformationForm::OnStamp); });

    std::vector<ControlPtr> row{onOff, resetButton};
    for (const char* labelName : texts.positionLabels) {
        positionLabels.push_back(MakeControl<Label>(labelName, 0, 0, LabelWidth, "", Label::Left));
        row.push_back(positionLabels.back());
    }
    row.insert(row.end(), {preview, stamp});
    return Row(row);
}

void DeformationForm::Post(const char* taskName, void (DeformationForm::*method)())
{
    PostToGuiThreadUnique(String(texts.className) + "::" + taskName,
                          [self = SharedFromThisAs<DeformationForm>(), method] { (*self.*method)(); });
}

// --- For the tools

bool DeformationForm::IsActive() const
{
    return !hidden && onOff->GetState();
}

DeformationGrid::Strength DeformationForm::GetStrength() const
{
    return {massEffect->GetPosition(), infiltration->GetPosition()};
}

void DeformationForm::ResetSliders()
{
    massEffect->SetPosition(0, false);
    infiltration->SetPosition(0, false);
}

void DeformationForm::ShowPosition(size_t label, const glm::dvec3& position)
{
    positionLabels[label]->SetText(VectorToText("(%x, %y, %z)", glm::ivec3(position)));
}

void DeformationForm::PostPass(const char* taskName)
{
    isPassWanted = true;
    Post(taskName, &DeformationForm::PerformPasses);
}

void DeformationForm::OnReset()
{
    isResetWanted = true;
    Post("PerformClear", &DeformationForm::PerformPasses);
}

// --- The grid

DeformationGrid* DeformationForm::ProvideGrid()
{
    const auto scene = DataSynkInstance.Get();
    const auto area = OpenArea();
    if (!grid && !hasNoRoom && area && area->GetNumber() >= 0) {
        grid = std::make_unique<DeformationGrid>(texts.gridName, area->GetExtentMm(), texts.clearProgram);
        hasNoRoom = !grid->AddTo(*scene);
        if (hasNoRoom)
            grid.reset();
        OnPreviewToggled();
    }
    return grid.get();
}

void DeformationForm::PerformPasses()
{
    if (IsImprinting || !ProvideGrid())
        return;
    const auto area = OpenArea();
    if (isResetWanted.exchange(false) && grid->Clear()) {
        ResetReferenceMeshes(*area->anatomicalStructures);
        ++ImprintCount;
        ImprintedGrid.reset();
        changed = true;
        HandOverGrid();
    }
    if (isPassWanted.exchange(false) && RunWantedPass(*grid)) {
        changed = true;
        // With a slider at 0 nothing happens, also not to what the other tool has bent.
        if (!grid->IsEmpty() || area->displacementGrid.Get() == grid->volume)
            HandOverGrid();
    }
}

void DeformationForm::HandOverGrid()
{
    const auto area = OpenArea();
    if (!area)
        return;
    area->largestPush.Set(grid->GetLargestPush());
    area->displacementGrid.Set(grid->volume);
    ElementManager::ClearAllGroupCaches();
}

void DeformationForm::OnPreviewToggled()
{
    if (grid)
        grid->volume->hidden = !preview->GetState();
}

void DeformationForm::OnUpdate()
{
    PerformPasses();   // makes the grid, and catches up with what waited for the other tool's imprint
}

void DeformationForm::Show(bool raise)
{
    RunOnGuiThread(String(texts.className) + "::Show", [self = SharedFromThisAs<DeformationForm>()] {
        if (const auto scene = DataSynkInstance.Get())
            scene->overlayVolume->HideTexturesFrom(0);
        self->hasNoRoom = false;
        self->OnPreviewToggled();
        if (self->grid && !self->grid->IsEmpty())
            self->HandOverGrid();
    });
    Form::Show(raise);
}

void DeformationForm::ToggleVisible(bool raise)
{
    hidden ? Show(raise) : Hide();
}

void DeformationForm::OnBodyAreaClosed()
{
    if (grid)
        grid->RemoveFromScene();
    grid.reset();
    hasNoRoom = changed = isPassWanted = isResetWanted = false;
    ResetSliders();
    preview->Uncheck(false);
    for (const auto& label : positionLabels)
        label->SetText("");
    Forget();
}

// --- The imprint

void DeformationForm::OnStamp()
{
    const auto area = OpenArea();
    if (!area || IsImprinting)
        return;
    PerformPasses();
    const bool wasOverwritten = grid && !grid->IsEmpty() && ImprintedGrid.lock() != grid->volume;   // by the other tool
    if (!changed && !wasOverwritten) {
        ShowMessageBox(
            texts.caption,
            "Cannot imprint unless changes have been made.  Perform some smudging before trying to imprint.");
        return;
    }
    HandOverGrid();   // what is imprinted is what is seen
    IsImprinting = true;
    const bool wasOn = onOff->GetState();
    onOff->Uncheck(false);
    onOff->Disable();
    resetButton->Disable();

    // The meshes of the next body area are loaded on the same worker, and so after this.
    PostBackgroundOpenGLTask(String(texts.className) + "::DoPerformStamp", [self = SharedFromThisAs<DeformationForm>(),
                                                                            structures = area->anatomicalStructures,
                                                                            volume = grid->volume,
                                                                            extentMm = grid->extentMm, wasOn] {
        bool succeeded = false;
        RunGuarded("ImprintDisplacement", [&] { succeeded = ImprintDisplacement(*structures, volume, extentMm); });
        PostToGuiThread("DeformationForm::OnStampOver", [=] { self->OnStampOver(succeeded, wasOn, volume); });
    });
}

void DeformationForm::OnStampOver(bool succeeded, bool wasOn, const std::shared_ptr<BasicVolumeTexture>& imprinted)
{
    IsImprinting = false;
    ElementManager::ClearAllGroupCaches();
    if (wasOn)
        onOff->Check(false);
    onOff->Enable();
    resetButton->Enable();
    if (succeeded)
        ++ImprintCount;
    if (!grid || grid->volume != imprinted)
        return;
    changed = !succeeded;
    if (succeeded)
        ImprintedGrid = imprinted;
    else
        ShowMessageBox(texts.caption,
                       "The deformation could not be imprinted.  The structures are measured as they were before.");
    PerformPasses();
}

}
