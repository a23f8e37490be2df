// Creates the widgets of the form "Controls" row by row, and binds them to their settings.

#include "tools/controls/OpacityForm.h"

#include "foundation/Settings.h"
#include "gl/view/Camera.h"
#include "gui/FormParts.h"
#include "gui/HeadControl.h"
#include "gui/layouts/Arrange.h"
#include "gui/widgets/CheckBoxGroup.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/Slider.h"
#include "structures/Element.h"
#include "structures/ElementGroup.h"
#include "template/ChangeDrawSettings.h"

namespace osmara {

namespace {

using Field = CurrentDrawSettings;

std::shared_ptr<PictureToggleButton> MakeToggle(const char* name, const char* text, int picture, const char* tooltip)
{
    return MakeFittedToolButton<PictureToggleButton>(name, text, picture, tooltip);
}

}

OpacityForm::OpacityForm(String name, int top, int left, int width, int height)
    : MinimalForm(std::move(name), top, left, width, height),
      LeftScanSlider(MakeSlider<IncrementalSlider>("LeftScanSlider", (width - 30) / 2,
                                                   "Fades the scans on the patient's right side.")),
      RightScanSlider(MakeSlider<IncrementalSlider>("RightScanSlider", (width - 30) / 2,
                                                    "Fades the scans on the patient's left side.")),
      ButtonAOI(MakeToggle("ButtonAOI", "QEV", 182, "Turns the QEV Tool for the axial view On/Off.")),
      Button2D(MakeToggle("Button2D", "2D", 184, "Turns the axial view On/Off.")),
      Button3D(MakeToggle("Button3D", "3D", 185, "Turns the 3D view On/Off.")),
      CenterDistanceSlider(
          MakeSlider("CenterDistanceSlider", width - 20, "Changes the distance to the template in 3D.")),
      SliderRoll(MakeSlider("SliderRoll", width - 20, "Changes the roll for the view in 3D.")),
      toolGroup(std::make_shared<CheckBoxGroup>())
{
}

void OpacityForm::Connect()
{
    MinimalForm::Connect();
    std::vector<ControlPtr> rows{MakeOpacitySliders(), MakeToggles(), MakeStretchSliders()};
    std::ranges::copy(MakeSliderRows(), std::back_inserter(rows));
    AddMenus();
    SetContent(Column(rows));
    SetHeight(content->GetHeight() + 20);
    PlaceAtBottom();
    SetText("Controls");
    SetDockSide(Settings::FullScreen ? DockedBottom : Undocked, true);
}

ControlPtr OpacityForm::MakeOpacitySliders()
{
    const auto makeHalf = [this](const std::shared_ptr<Slider>& structures, float Field::*structureFade,
                                 const char* labelName, const char* caption, const std::shared_ptr<Slider>& scans,
                                 float Field::*scanFade) {
        bindings.Bind(structures, structureFade, 0.5f, 0, 1);
        bindings.Bind(scans, scanFade, 1, 0, 1);
        const ControlPtr label = Centred(MakeLabel(labelName, scans->width, caption, Label::Centred, ""));
        return IsThinClient() ? Column({structures, label}) : Column({structures, label, scans});
    };
    const int half = LeftScanSlider->width;
    const auto halves = MakeControl<EqualHorizontalLayout>(4);
    halves->AddContent(
        makeHalf(MakeSlider<IncrementalSlider>("LeftSlider", half, "Fades the template on the patient's right side."),
                 &Field::LeftOpacity2D, "LeftSliderLabel", "2D Right Half", LeftScanSlider, &Field::LeftScanOpacity2D));
    halves->AddContent(makeHalf(
        MakeSlider<IncrementalSlider>("RightSlider", half, "Fades the template on the patient's left side."),
        &Field::RightOpacity2D, "RightSliderLabel", "2D Left Half", RightScanSlider, &Field::RightScanOpacity2D));
    return halves;
}

ControlPtr OpacityForm::MakeToggles()
{
    const auto scroll =
        MakeToggle("ButtonUseMouseWheel", "Scroll", 205, "Enables/Disables using the Mouse Wheel to change slices.");
    const auto wire =
        MakeToggle("ButtonWireframe", "Wire", 183, "Turns the wireframe view for the axial slices On/Off.");
    const auto prone = MakeToggle("ButtonProne", "Prone", 191, "Turns Prone View of the axial slices On/Off.");
    bindings.Bind(scroll, &Field::WheelStepsSlices);
    bindings.Bind(Button2D, &Field::Show2DView);
    bindings.Bind(Button3D, &Field::Show3DView);
    bindings.Bind(prone, &Field::FlipAnteriorPosterior);
    axialControls.push_back(prone);
    wire->Bind(WireframeMode);
    Listen(wire->changed, [](auto, bool) { ElementStateChanged(); });

    const auto tool = [this](ToolForm form, const char* name, const char* caption, int picture, const char* tip) {
        const auto toggle = MakeToggle(name, caption, picture, tip);
        ConnectTool(toggle, form);
        return toggle;
    };
    ConnectTool(ButtonAOI, ToolForm::AreaOfInterest);
    return Centred(
        Row({scroll, ButtonAOI, wire, Button2D, Button3D,
             tool(ToolForm::DrawTools, "ButtonDraw", "Draw", 186, "Turns the draw mode for the axial view On/Off."),
             tool(ToolForm::Drill, "ButtonDrill", "Drill", 187, "Opens and closes the Drill Tool."),
             tool(ToolForm::Proximity, "ButtonProximity", "Proximity", 188, "Opens and closes the Proximity Tool."),
             tool(ToolForm::Displacement, "ButtonDeform", "Deform", 189, "Opens and closes the Deformation Tool."),
             tool(ToolForm::Smudge, "ButtonSmudge", "Smudge", 190, "Opens and closes the Smudge Tool."), prone}));
}

ControlPtr OpacityForm::MakeStretchSliders()
{
    const auto makeStretch = [this](const char* name, const char* caption, const char* tip, float Field::*own,
                                    float Field::*other) {
        const auto slider = MakeSlider<IncrementalSlider>(name, (width - 75) / 2, tip);
        const auto label = MakeLabel((String(name) + "Label").c_str(), slider->width, caption, Label::Centred, tip);
        bindings.Bind(slider, own, 1, 0, 2);
        Listen(slider->valueChanged, [own, other](auto, float) {
            ChangeDrawSettings([own, other](CurrentDrawSettings& settings) {
                if (settings.LinkStretches)
                    settings.*other = settings.*own;
            });
        });
        axialControls.push_back(slider);
        axialLabels.push_back(label);
        return Column({Centred(label), slider});
    };

    const char* const linkTip = "Links the horizontal and vertical stretching.";
    const auto link = MakeControl<CheckBox>("Linked", 0, 0, nullptr, false, true);
    const auto linkLabel = MakeLabel("LinkedLabel", 0, "Link", Label::Centred, linkTip);
    link->SetTooltip(linkTip);
    bindings.Bind(link, &Field::LinkStretches);
    axialControls.push_back(link);
    axialLabels.push_back(linkLabel);

    const ControlPtr horizontal =
        makeStretch("HorizontalSlider", "2D Horizontal", "Stretches the template horizontally.", &Field::Magnify2DX,
                    &Field::Magnify2DY);
    const ControlPtr vertical = makeStretch("VerticalSlider", "2D Vertical", "Stretches the template vertically.",
                                            &Field::Magnify2DY, &Field::Magnify2DX);
    return MakeControl<CenterPriorityLayout>(horizontal, Column({linkLabel, Centred(link)}), vertical, 4);
}

std::vector<ControlPtr> OpacityForm::MakeSliderRows()
{
    const auto turn = MakeSlider("RotationSlider", width - 20, "Rotates the axial slice.");
    bindings.Bind(turn, &Field::ViewRoll, 0, -180, 180);

    const auto moveCamera = [](void (Camera::*set)(double)) {
        return [set](auto, float position) {
            if (const auto camera = CameraMap.Find("MainView"))
                (*camera.*set)(position);
        };
    };
    Listen(CenterDistanceSlider->valueChanged, moveCamera(&Camera::SetDistanceSlider));
    Listen(SliderRoll->valueChanged, moveCamera(&Camera::SetRollSlider));

    const auto structures =
        MakeSlider<IncrementalSlider>("Opacity3DBezier", width - 20, "Changes the opacity of the template in 3D.");
    const auto scans =
        MakeSlider<IncrementalSlider>("Opacity3DScan", width - 20, "Changes the opacity of the scans in 3D.");
    bindings.Bind(structures, &Field::StructureOpacity3D, 0.75f, 0, 1);
    bindings.Bind(scans, &Field::SliceAlpha3D, 0.04f, 0, 1);

    const struct {
        const char *labelName, *caption;
        std::shared_ptr<Slider> slider;
    } table[] = {{"RotationLabel", "2D Rotate", turn},
                 {"CenterDistanceLabel", "3D Distance", CenterDistanceSlider},
                 {"LabelRoll", "3D Roll", SliderRoll},
                 {"Opacity3DBezierLabel", "3D Brightness", structures},
                 {"Opacity3DScanLabel", "3D Scans", scans}};
    int labelWidth = 0;
    for (const auto& row : table)
        labelWidth = std::max<int>(labelWidth, MakeLabel("", 0, row.caption, Label::Right, "")->width + 8);

    std::vector<ControlPtr> rows;
    for (const auto& row : table) {
        const auto label = MakeLabel(row.labelName, labelWidth, row.caption, Label::Right, row.slider->GetTooltip());
        rows.push_back(Row({label, Stretched(row.slider)}));
        if (row.slider == turn) {
            axialControls.push_back(turn);
            axialLabels.push_back(label);
        }
    }
    return rows;
}

}
