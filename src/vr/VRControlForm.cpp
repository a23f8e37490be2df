#include "vr/VRControlForm.h"

#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/FrameRequest.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"
#include "vr/EyeViewerControl.h"
#include "vr/SteamVRWrapper.h"
#include "vr/VRSettings.h"

namespace osmara {

// Shows what one eye sees. The layout stretches it.
static std::shared_ptr<EyeViewerControl> MakeEyeViewer(const char* name)
{
    constexpr int top = 0, left = 0, width = 512, height = 512;
    const auto viewer = MakeControl<EyeViewerControl>(name, top, left, width, height);
    viewer->keepBounds = true;   // the picture is fitted into it
    viewer->fillBackground = true;
    viewer->backgroundColor = Color::Black;
    return viewer;
}

// Makes a row with a label and a switch, which changes the flag directly.
static ControlPtr MakeTrackingSwitch(const char* text, const char* labelName, const char* toggleName,
                                     Relaxed<bool>& flag)
{
    constexpr int top = 0, left = 0, labelWidth = 150;
    const auto label = MakeControl<Label>(labelName, top, left, labelWidth, text, Label::Right);
    const auto toggle = MakeControl<ToggleButton>(toggleName, top, left, "On/Off");
    toggle->Bind(flag);

    const auto row = MakeControl<HorizontalLayout>();
    row->AddContent(MakeControl<FixedWidthLayout>(label));
    row->AddContent(DefaultSpacer());
    row->AddContent(toggle);
    return row;
}

// Makes a switch for each kind of tracking, one below the other.
static ControlPtr MakeSwitches()
{
    const ControlPtr rows[] = {
        MakeTrackingSwitch("Controller Tracking:", "LabelControllerTracking", "ToggleControllers",
                           ControllerTrackingEnabled),
        MakeTrackingSwitch("Gaze Tracking:", "LabelGazeTracking", "ToggleGazeTracking", GazeTrackingEnabled),
        MakeTrackingSwitch("Tracker Tracking:", "LabelTrackerTracking", "ToggleTrackerTracking",
                           TrackerTrackingEnabled)};
    const auto switches = MakeControl<VerticalLayout>();
    for (const ControlPtr& row : rows) {
        switches->AddContent(row);
        switches->AddContent(DefaultSpacer());
    }
    return switches;
}

VRControlForm::VRControlForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, true), eyes{MakeEyeViewer("LeftEye"), MakeEyeViewer("RightEye")}
{
    resizableLeft = resizableRight = resizableBottom = true;
}

// Arranges the switches above the pictures of both eyes.
void VRControlForm::Connect()
{
    Form::Connect();
    SetText("VR");
    constexpr int spacing = 0;
    const auto pictures = MakeControl<EqualHorizontalLayout>(spacing);
    for (const auto& eye : eyes)
        pictures->AddContent(MakeControl<StretchFullLayout>(eye));
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(MakeSwitches());
    layout->AddContent(pictures);
    SetContent(layout);
}

// Called in every frame of the desktop. Always requests the textures again, because OpenGL reuses their numbers for
// other textures once the headset is disconnected.
void VRControlForm::OnUpdate()
{
    constexpr unsigned noTexture = 0;
    const auto connection = std::dynamic_pointer_cast<SteamVRWrapper>(VRConnection.Get());
    for (const int eye : {0, 1})
        eyes[eye]->SetTexture(connection ? connection->GetEyeTexture(eye) : noTexture);
    const bool isHeadsetInUse = connection && connection->PacesFrames();
    if (isHeadsetInUse)
        RequestFrame();   // the pictures change in every frame, but the desktop is only drawn on request
}

}
