#include "vr/scene/ClipCommands.h"

#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Slider.h"
#include "template/OpenScene.h"
#include "tools/windowing/WindowingForm.h"

namespace osmara {

// Switches the cut off in the form "Volume Visualization".
static void SelectNoDirection()
{
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr bool notify = true;
        form->clipDirection->SelectFirst(notify);   // "None"
        form->UpdateClip();
    }
}

// Ends cutting and peeling. If neither is on, changes instead how peeling works: UseObliqueFlag determines whether the
// peeled layer is measured from the eye or from the body's surface.
void ClipCommands::TurnOffOrToggleTrim()
{
    if (ClipMode == NoClip) {
        UseObliqueFlag = !UseObliqueFlag;
        return;
    }
    ClipMode = NoClip;
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr bool notify = true;
        form->sBandSlider->SetPosition(0, notify);   // ends peeling
    }
    SelectNoDirection();
}

void ClipCommands::Peel()
{
    ClipMode = SBand;
    SelectNoDirection();
}

// Returns the direction's name in the list of the form "Volume Visualization". `axis` is one of the last three modes.
static const char* FindClipDirection(ClipCommands::Mode axis, bool isFlipped)
{
    switch (axis) {
    case ClipCommands::RightLeft:
        return isFlipped ? "Right" : "Left";
    case ClipCommands::AnteriorPosterior:
        return isFlipped ? "Anterior" : "Posterior";
    case ClipCommands::SuperiorInferior:
        return isFlipped ? "Superior" : "Inferior";
    default:
        return "None";
    }
}

// Cuts across this axis. If that is on already, cuts off the other half instead.
void ClipCommands::Cut(Mode axis)
{
    if (ClipMode == axis)
        ClipFlip = !ClipFlip;
    ClipMode = axis;
    if (const auto scan = GetSelectedVolume())
        scan->band = 0;   // ends peeling
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr bool notify = false;   // UpdateClip does what the notification would do
        form->clipDirection->SelectByText(FindClipDirection(axis, ClipFlip), notify);
        form->UpdateClip();
    }
}

// Returns the position of the panel's slider, from 0 to 1: how much is peeled or cut off.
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

// Any thread. If the main thread hasn't applied the last value yet, this one replaces it.
void ClipCommands::SetValue(float value)
{
    if (!DataSynkInstance.Get())
        return;
    pendingValue.Set(value);
    PostToGuiThreadUnique("ClipCommands::ApplyValue", [self = shared_from_this()] { self->ApplyValue(); });
}

// Main thread. The slider may set another value in the meantime.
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
        const bool isNewerPending = latest != value;   // a task for it is posted already
        if (!isNewerPending)
            latest.reset();
    });
}

}
