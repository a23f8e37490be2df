#include "vr/scene/ClipCommands.h"

#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Slider.h"
#include "template/OpenScene.h"
#include "tools/windowing/WindowingForm.h"

namespace osmara {

static void SelectNoDirection()
{
    if (const auto form = WindowingFormInstance.Get()) {
        form->clipDirection->SelectFirst(true);
        form->UpdateClip();
    }
}

void ClipCommands::TurnOffOrToggleTrim()
{
    if (ClipMode == NoClip) {
        UseObliqueFlag = !UseObliqueFlag;
        return;
    }
    ClipMode = NoClip;
    if (const auto form = WindowingFormInstance.Get())
        form->sBandSlider->SetPosition(0, true);
    SelectNoDirection();
}

void ClipCommands::Peel()
{
    ClipMode = SBand;
    SelectNoDirection();
}

void ClipCommands::Cut(Mode axis)
{
    static const char* const directions[][2] = {{"Left", "Right"}, {"Posterior", "Anterior"}, {"Inferior", "Superior"}};
    if (ClipMode == axis)
        ClipFlip = !ClipFlip;
    ClipMode = axis;
    if (const auto scan = GetSelectedVolume())
        scan->band = 0;
    if (const auto form = WindowingFormInstance.Get()) {
        form->clipDirection->SelectByText(directions[axis - RightLeft][ClipFlip], false);
        form->UpdateClip();
    }
}

float ClipCommands::GetValue() const
{
    if (!DataSynkInstance.Get())
        return 0;
    if (const auto value = pendingValue.Get())
        return *value;
    if (ClipMode == SBand) {
        const auto scan = GetSelectedVolume();
        return scan ? float(scan->band) : 0;
    }
    const auto form = WindowingFormInstance.Get();
    return form ? float(form->clipAmount) : 0;
}

void ClipCommands::SetValue(float value)
{
    if (!DataSynkInstance.Get())
        return;
    pendingValue.Set(value);
    PostToGuiThreadUnique("ClipCommands::ApplyValue", [self = shared_from_this()] { self->ApplyValue(); });
}

void ClipCommands::ApplyValue()
{
    const std::optional<float> value = pendingValue.Get();
    if (!value)
        return;
    if (ClipMode == SBand) {
        UseObliqueFlag = true;
        if (const auto scan = GetSelectedVolume())
            scan->band = *value;
    } else if (const auto form = WindowingFormInstance.Get()) {
        form->clipAmount = *value;
        form->UpdateClip();
    }
    pendingValue.Change([&](std::optional<float>& latest) {
        if (latest == value)   // otherwise a task for a newer value is posted already
            latest.reset();
    });
}

}
