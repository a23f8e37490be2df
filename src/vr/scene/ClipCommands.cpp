#include "vr/scene/ClipCommands.h"

#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Slider.h"
#include "template/OpenScene.h"
#include "tools/windowing/WindowingForm.h"

namespace osmara {

// Switches the cut off in WindowingForm, which is the desktop's form "Volume Visualization".
static void SelectNoDirection()
{
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr bool notify = true;
        form->clipDirection->SelectFirst(notify);   // the first item is "None"
        form->UpdateClip();
    }
}

// Ends cutting and peeling. If neither is on, changes instead how peeling works: UseObliqueFlag determines whether the
// peeled layer is measured from the eye or from the body's surface.
void ClipCommands::TurnOffOrToggleTrim()
{
    const bool isOff = ClipMode == NoClip;
    if (isOff) {
        UseObliqueFlag = !UseObliqueFlag;
        return;
    }
    ClipMode = NoClip;
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr float noPeeling = 0;
        constexpr bool notify = true;
        form->sBandSlider->SetPosition(noPeeling, notify);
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

// Cuts off one half of the scan across this axis. If that is done already, cuts off the other half instead. ClipFlip
// says which half, and stays the same for the next axis.
void ClipCommands::Cut(Mode axis)
{
    const bool isCutAlready = ClipMode == axis;
    if (isCutAlready)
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

// Returns the position of the panel's slider, from 0 to 1: how much is peeled or cut off. A value from SetValue counts
// at once, even while it is still waiting for the main thread.
float ClipCommands::GetValue() const
{
    const bool hasScene = DataSynkInstance.Get() != nullptr;
    if (!hasScene)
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

// Peels or cuts off this much, from 0 to 1, depending on what is switched on. Main thread.
void ClipCommands::PeelOrCut(float value)
{
    if (ClipMode == SBand) {
        UseObliqueFlag = true;   // the peeled layer is measured from the eye, not from the body's surface
        if (const auto scan = GetSelectedVolume())
            scan->band = value;
    } else if (const auto form = WindowingFormInstance.Get()) {
        form->clipAmount = value;
        form->UpdateClip();
    }
}

// Applies the value that SetValue has stored last. Main thread.
void ClipCommands::ApplyValue()
{
    const std::optional<float> value = pendingValue.Get();
    if (!value)
        return;
    PeelOrCut(*value);
    pendingValue.Change([&](std::optional<float>& latest) {
        const bool isNewerPending = latest != value;   // SetValue has posted another task for it
        if (!isNewerPending)
            latest.reset();
    });
}

}
