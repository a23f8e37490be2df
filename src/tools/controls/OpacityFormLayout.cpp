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
#include "registration/FormConstants.h"
#include "structures/Element.h"
#include "structures/ElementGroup.h"
#include "template/ChangeDrawSettings.h"

namespace osmara {

namespace {

using Field = CurrentDrawSettings;

std::shared_ptr<PictureToggleButton> MakeToggle(const char* name, const char* text, int icon, const char* tooltip)
{
    return MakeFittedToolButton<PictureToggleButton>(name, text, icon, tooltip);
}

// The widths of sliders in a form of this width: one that fills a row, and two side by side.
int FullSliderWidth(int formWidth)
{
    return formWidth - 20;
}
int HalfSliderWidth(int formWidth)
{
    return (formWidth - 30) / 2;
}

}

// In the names, "Left" and "Right" are the sides of the screen. The patient's right side is on its left.
OpacityForm::OpacityForm(String name, int top, int left, int width, int height)
    : MinimalForm(std::move(name), top, left, width, height),
      LeftScanSlider(MakeSlider<IncrementalSlider>("LeftScanSlider", HalfSliderWidth(width),
                                                   "Fades the scans on the patient's right side.")),
      RightScanSlider(MakeSlider<IncrementalSlider>("RightScanSlider", HalfSliderWidth(width),
                                                    "Fades the scans on the patient's left side.")),
      ButtonAOI(MakeToggle("ButtonAOI", "QEV", Icon::Region, "Turns the QEV Tool for the axial view On/Off.")),
      Button2D(MakeToggle("Button2D", "2D", Icon::View2D, "Turns the axial view On/Off.")),
      Button3D(MakeToggle("Button3D", "3D", Icon::View3D, "Turns the 3D view On/Off.")),
      CenterDistanceSlider(
          MakeSlider("CenterDistanceSlider", FullSliderWidth(width), "Changes the distance to the template in 3D.")),
      SliderRoll(MakeSlider("SliderRoll", FullSliderWidth(width), "Changes the roll for the view in 3D.")),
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
    SetHeight(content->GetHeight() + 2 * margin);
    PlaceAtBottom();
    SetText("Controls");
    constexpr bool canSlideAlongEdge = true;
    SetDockSide(Settings::FullScreen ? DockedBottom : Undocked, canSlideAlongEdge);
}

// Makes the sliders for the opacity of template and scans, separately for the two halves of the screen. The left half
// shows the patient's right side.
ControlPtr OpacityForm::MakeOpacitySliders()
{
    const int halfWidth = LeftScanSlider->width;
    const auto leftTemplateSlider =
        MakeSlider<IncrementalSlider>("LeftSlider", halfWidth, "Fades the template on the patient's right side.");
    const auto rightTemplateSlider =
        MakeSlider<IncrementalSlider>("RightSlider", halfWidth, "Fades the template on the patient's left side.");
    constexpr float defaultTemplateOpacity = 0.5f, defaultScanOpacity = 1;
    bindings.Bind(leftTemplateSlider, &Field::LeftOpacity2D, defaultTemplateOpacity, 0, 1);
    bindings.Bind(LeftScanSlider, &Field::LeftScanOpacity2D, defaultScanOpacity, 0, 1);
    bindings.Bind(rightTemplateSlider, &Field::RightOpacity2D, defaultTemplateOpacity, 0, 1);
    bindings.Bind(RightScanSlider, &Field::RightScanOpacity2D, defaultScanOpacity, 0, 1);

    const auto makeHalf = [halfWidth](const ControlPtr& templateSlider, const char* labelName, const char* caption,
                                      const ControlPtr& scanSlider) {
        const ControlPtr label = Centred(MakeLabel(labelName, halfWidth, caption, Label::Centred));
        return IsThinClient() ? Column({templateSlider, label}) : Column({templateSlider, label, scanSlider});
    };
    constexpr int spacing = 4;
    const auto halves = MakeControl<EqualHorizontalLayout>(spacing);
    halves->AddContent(makeHalf(leftTemplateSlider, "LeftSliderLabel", "2D Right Half", LeftScanSlider));
    halves->AddContent(makeHalf(rightTemplateSlider, "RightSliderLabel", "2D Left Half", RightScanSlider));
    return halves;
}

// Makes the row of buttons that change the views or open a tool.
ControlPtr OpacityForm::MakeToggles()
{
    const auto scroll = MakeToggle("ButtonUseMouseWheel", "Scroll", Icon::MouseWheel,
                                   "Enables/Disables using the Mouse Wheel to change slices.");
    const auto wire =
        MakeToggle("ButtonWireframe", "Wire", Icon::Wireframe, "Turns the wireframe view for the axial slices On/Off.");
    const auto prone = MakeToggle("ButtonProne", "Prone", Icon::Prone, "Turns Prone View of the axial slices On/Off.");
    bindings.Bind(scroll, &Field::WheelStepsSlices);
    bindings.Bind(Button2D, &Field::Show2DView);
    bindings.Bind(Button3D, &Field::Show3DView);
    bindings.Bind(prone, &Field::FlipAnteriorPosterior);
    axialControls.push_back(prone);
    wire->Bind(WireframeMode);
    Listen(wire->changed, [](auto, bool) { ElementStateChanged(); });   // redraws the views

    const auto makeToolToggle = [this](ToolForm tool, const char* name, const char* caption, int icon,
                                       const char* tooltip) {
        const auto toggle = MakeToggle(name, caption, icon, tooltip);
        ConnectTool(toggle, tool);
        return toggle;
    };
    ConnectTool(ButtonAOI, ToolForm::AreaOfInterest);
    const auto draw = makeToolToggle(ToolForm::DrawTools, "ButtonDraw", "Draw", Icon::Draw,
                                     "Turns the draw mode for the axial view On/Off.");
    const auto drill =
        makeToolToggle(ToolForm::Drill, "ButtonDrill", "Drill", Icon::Drill, "Opens and closes the Drill Tool.");
    const auto proximity = makeToolToggle(ToolForm::Proximity, "ButtonProximity", "Proximity", Icon::Proximity,
                                          "Opens and closes the Proximity Tool.");
    const auto deform = makeToolToggle(ToolForm::Displacement, "ButtonDeform", "Deform", Icon::Deform,
                                       "Opens and closes the Deformation Tool.");
    const auto smudge =
        makeToolToggle(ToolForm::Smudge, "ButtonSmudge", "Smudge", Icon::Smudge, "Opens and closes the Smudge Tool.");
    return Centred(Row({scroll, ButtonAOI, wire, Button2D, Button3D, draw, drill, proximity, deform, smudge, prone}));
}

// Makes a slider that stretches the template in the axial view along one axis. While both axes are linked, it changes
// the other one, too: this handler runs after that of `bindings`, so `stretch` has its new value.
std::shared_ptr<Slider> OpacityForm::MakeStretchSlider(const char* name, const char* tooltip, float Field::*stretch,
                                                       float Field::*otherStretch)
{
    const int sliderWidth = (width - 75) / 2;   // leaves room for the box "Link"
    const auto slider = MakeSlider<IncrementalSlider>(name, sliderWidth, tooltip);
    bindings.Bind(slider, stretch, 1, 0, 2);
    Listen(slider->valueChanged, [stretch, otherStretch](auto, float) {
        ChangeDrawSettings([stretch, otherStretch](CurrentDrawSettings& settings) {
            if (settings.LinkStretches)
                settings.*otherStretch = settings.*stretch;
        });
    });
    axialControls.push_back(slider);
    return slider;
}

// Makes both sliders that stretch the axial view, and between them the box that links them.
ControlPtr OpacityForm::MakeStretchSliders()
{
    const char* const linkTooltip = "Links the horizontal and vertical stretching.";
    constexpr auto noBoundValue = nullptr;
    constexpr bool isInverted = false, inPictureStyle = true;
    const auto link = MakeControl<CheckBox>("Linked", 0, 0, noBoundValue, isInverted, inPictureStyle);
    const auto linkLabel = MakeLabel("LinkedLabel", WidthOfText, "Link", Label::Centred, linkTooltip);
    link->SetTooltip(linkTooltip);
    bindings.Bind(link, &Field::LinkStretches);
    axialControls.push_back(link);
    axialLabels.push_back(linkLabel);

    const auto addLabel = [this](const std::shared_ptr<Slider>& slider, const char* caption) {
        const auto label =
            MakeLabel(slider->name + "Label", slider->width, caption, Label::Centred, slider->GetTooltip());
        axialLabels.push_back(label);
        return Column({Centred(label), slider});
    };
    const ControlPtr horizontal = addLabel(MakeStretchSlider("HorizontalSlider", "Stretches the template horizontally.",
                                                             &Field::Magnify2DX, &Field::Magnify2DY),
                                           "2D Horizontal");
    const ControlPtr vertical = addLabel(MakeStretchSlider("VerticalSlider", "Stretches the template vertically.",
                                                           &Field::Magnify2DY, &Field::Magnify2DX),
                                         "2D Vertical");
    constexpr int spacing = 4;
    return MakeControl<CenterPriorityLayout>(horizontal, Column({linkLabel, Centred(link)}), vertical, spacing);
}

// `setPosition` takes a position from 0 to 1, like the slider's.
void OpacityForm::MoveCameraWith(const std::shared_ptr<Slider>& slider, void (Camera::*setPosition)(double))
{
    Listen(slider->valueChanged, [setPosition](auto, float position) {
        if (const auto camera = CameraMap.Find("MainView"))
            (*camera.*setPosition)(position);
    });
}

// Makes a row for each slider that has its caption at the left.
std::vector<ControlPtr> OpacityForm::MakeSliderRows()
{
    const int sliderWidth = FullSliderWidth(width);
    const auto rotation = MakeSlider("RotationSlider", sliderWidth, "Rotates the axial slice.");
    const auto templateOpacity =
        MakeSlider<IncrementalSlider>("Opacity3DBezier", sliderWidth, "Changes the opacity of the template in 3D.");
    const auto scanOpacity =
        MakeSlider<IncrementalSlider>("Opacity3DScan", sliderWidth, "Changes the opacity of the scans in 3D.");
    constexpr float defaultTemplateOpacity = 0.75f, defaultScanOpacity = 0.04f;
    bindings.Bind(rotation, &Field::ViewRoll, 0, -180, 180);   // degrees
    bindings.Bind(templateOpacity, &Field::StructureOpacity3D, defaultTemplateOpacity, 0, 1);
    bindings.Bind(scanOpacity, &Field::SliceAlpha3D, defaultScanOpacity, 0, 1);
    MoveCameraWith(CenterDistanceSlider, &Camera::SetDistanceSlider);
    MoveCameraWith(SliderRoll, &Camera::SetRollSlider);

    const struct {
        const char *labelName, *caption;
        std::shared_ptr<Slider> slider;
    } table[] = {{"RotationLabel", "2D Rotate", rotation},
                 {"CenterDistanceLabel", "3D Distance", CenterDistanceSlider},
                 {"LabelRoll", "3D Roll", SliderRoll},
                 {"Opacity3DBezierLabel", "3D Brightness", templateOpacity},
                 {"Opacity3DScanLabel", "3D Scans", scanOpacity}};
    constexpr int gapBesideLabels = 8;
    int labelWidth = 0;   // the same for all rows, so that the sliders are aligned
    for (const auto& row : table)
        labelWidth = std::max<int>(labelWidth, MakeLabel("", WidthOfText, row.caption)->width + gapBesideLabels);

    std::vector<ControlPtr> rows;
    for (const auto& row : table) {
        const auto label = MakeLabel(row.labelName, labelWidth, row.caption, Label::Right, row.slider->GetTooltip());
        rows.push_back(Row({label, Stretched(row.slider)}));
        if (row.slider == rotation) {   // the only one of these for the axial view
            axialControls.push_back(rotation);
            axialLabels.push_back(label);
        }
    }
    return rows;
}

}
