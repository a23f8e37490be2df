#include "vr/scene/ClipCommands.h"

#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Slider.h"
#include "template/OpenScene.h"
#include "tools/windowing/WindowingForm.h"

namespace osmara {

// Ends cutting, by selecting "None" in the list of WindowingForm, the desktop's form "Volume Visualization".
static void SelectNoDirection()
{
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr bool notify = true;
        form->clipDirection->SelectFirst(notify);   // the first item is "None"
        form->UpdateClip();   // the list doesn't cause this if "None" was the last value that it has sent
    }
}

// The command of the clip panel's first button. While the scan is being cut or peeled, a click ends that. Otherwise it
// changes from where the depth of peeling is measured: from the eye (UseObliqueFlag) or from the body's surface.
void ClipCommands::TurnOffOrChangePeelingOrigin()
{
    const bool isOff = ClipMode == NoClip;
    if (isOff)
        UseObliqueFlag = !UseObliqueFlag;
    else
        TurnOff();
}

// Ends cutting and peeling, by setting the controls of WindowingForm: the form passes their values on to the scan.
void ClipCommands::TurnOff()
{
    ClipMode = NoClip;
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr float noPeeling = 0;
        constexpr bool notify = true;
        form->peelingDepthSlider->SetPosition(noPeeling, notify);
    }
    SelectNoDirection();
}

void ClipCommands::Peel()
{
    ClipMode = Peeling;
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

// Cuts the scan in this direction, by selecting it in the list of the form "Volume Visualization".
static void SelectDirection(const char* direction)
{
    if (const auto form = WindowingFormInstance.Get()) {
        constexpr bool notify = false;   // UpdateClip does what the notification would do
        form->clipDirection->SelectByText(direction, notify);
        form->UpdateClip();
    }
}

// Cuts off one half of the scan across this axis. A second call for the same axis cuts off the other half instead.
void ClipCommands::Cut(Mode axis)
{
    const bool isCutAlready = ClipMode == axis;
    if (isCutAlready)
        ClipFlip = !ClipFlip;   // determines which half is cut off, also for the next axis
    ClipMode = axis;
    if (const auto scan = GetSelectedVolume())
        scan->band = 0;   // the depth of peeling
    SelectDirection(FindClipDirection(axis, ClipFlip));
}

// Returns the position of the panel's slider, from 0 to 1. Any thread.
float ClipCommands::GetValue() const
{
    const bool hasScene = DataSynkInstance.Get() != nullptr;
    if (!hasScene)
        return 0;
    const std::optional<float> newValue = pendingValue.Get();   // still waits for the main thread
    return newValue ? *newValue : GetAppliedValue();
}

// Returns how much of the scan is peeled or cut off now, from 0 to 1.
float ClipCommands::GetAppliedValue() const
{
    if (ClipMode == Peeling) {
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
    if (ClipMode == Peeling) {
        // From now on, the depth is measured from the eye, even if the panel's first button has chosen the surface.
        UseObliqueFlag = true;
        if (const auto scan = GetSelectedVolume())
            scan->band = value;
    } else if (const auto form = WindowingFormInstance.Get()) {
        form->clipAmount = value;
        form->UpdateClip();   // passes the amount on to the ray caster
    }
}

// Applies the value that SetValue has stored last. Main thread.
void ClipCommands::ApplyValue()
{
    const std::optional<float> value = pendingValue.Get();
    if (!value)
        return;
    PeelOrCut(*value);
    // SetValue may have stored a newer one in the meantime. That must stay: another task will apply it.
    pendingValue.Change([&](std::optional<float>& latest) {
        if (latest == value)
            latest.reset();
    });
}

}
