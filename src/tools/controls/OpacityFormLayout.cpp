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

// Arranges the sliders for one half of the axial view, with their caption between them.
ControlPtr ArrangeHalf(const std::shared_ptr<Slider>& templateSlider, const char* caption,
                       const std::shared_ptr<Slider>& scanSlider)
{
    const ControlPtr label =
        Centred(MakeLabel(templateSlider->name + "Label", templateSlider->width, caption, Label::Centred));
    const bool hasScanSlider = !IsThinClient();
    return hasScanSlider ? Column({templateSlider, label, scanSlider}) : Column({templateSlider, label});
}

// A slider with its caption at the left.
struct SliderRow {
    enum { AxialView, View3D } view;   // to which the slider applies
    const char *labelName, *caption;
    std::shared_ptr<Slider> slider;
};

// Returns the width that the longest caption needs. If all labels have it, the sliders beside them are aligned.
int CommonLabelWidth(const std::vector<SliderRow>& rows)
{
    constexpr int gapBesideLabel = 8;
    int longest = 0;
    for (const SliderRow& row : rows)
        longest = std::max<int>(longest, MakeLabel("", WidthOfText, row.caption)->width);
    return longest + gapBesideLabel;
}

}

// Makes the controls that are used again later; Connect makes the others. In the names, "Left" and "Right" are the
// sides of the screen. The patient's right side is on the left of the screen, so the tooltips name the opposite side.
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
    isResizableWhileFloating = false;   // its content has a fixed size
}

// Makes the content of this panel, whose name on the screen is "Controls".
void OpacityForm::Connect()
{
    MinimalForm::Connect();
    std::vector<ControlPtr> rows{MakeOpacitySliders(), MakeToggles(), MakeStretchSliders()};
    std::ranges::copy(MakeSliderRows(), std::back_inserter(rows));
    AddMenus();
    SetContent(Column(rows));
    SetHeight(content->GetHeight() + 2 * margin);
    PlaceAtBottom();   // this needs the height
    SetText("Controls");
    SetDockSide(Settings::FullScreen ? DockedBottom : Undocked);
}

// Binds the slider to a setting from 0 to 1. "Set Default" in the slider's menu restores the initial value.
void OpacityForm::BindOpacity(const std::shared_ptr<Slider>& slider, float Field::*opacity)
{
    const CurrentDrawSettings initial;
    bindings.Bind(slider, opacity, initial.*opacity, 0, 1);
}

// Makes the sliders that fade the template and the scans in the axial view, separately for its two halves. The left
// half of the screen shows the patient's right side: the names of controls and settings refer to the screen, and the
// texts to the patient.
ControlPtr OpacityForm::MakeOpacitySliders()
{
    const int halfWidth = LeftScanSlider->width;
    const auto leftTemplateSlider =
        MakeSlider<IncrementalSlider>("LeftSlider", halfWidth, "Fades the template on the patient's right side.");
    const auto rightTemplateSlider =
        MakeSlider<IncrementalSlider>("RightSlider", halfWidth, "Fades the template on the patient's left side.");
    BindOpacity(leftTemplateSlider, &Field::LeftOpacity2D);
    BindOpacity(LeftScanSlider, &Field::LeftScanOpacity2D);
    BindOpacity(rightTemplateSlider, &Field::RightOpacity2D);
    BindOpacity(RightScanSlider, &Field::RightScanOpacity2D);

    constexpr int spacing = 4;
    const auto halves = MakeControl<EqualHorizontalLayout>(spacing);
    halves->AddContent(ArrangeHalf(leftTemplateSlider, "2D Right Half", LeftScanSlider));
    halves->AddContent(ArrangeHalf(rightTemplateSlider, "2D Left Half", RightScanSlider));
    return halves;
}

ControlPtr OpacityForm::MakeScrollToggle()
{
    const auto toggle = MakeToggle("ButtonUseMouseWheel", "Scroll", Icon::MouseWheel,
                                   "Enables/Disables using the Mouse Wheel to change slices.");
    bindings.Bind(toggle, &Field::WheelStepsSlices);
    return toggle;
}

ControlPtr OpacityForm::MakeWireframeToggle()
{
    const auto toggle =
        MakeToggle("ButtonWireframe", "Wire", Icon::Wireframe, "Turns the wireframe view for the axial slices On/Off.");
    toggle->Bind(WireframeMode);
    Listen(toggle->changed, [](auto, bool) { ElementStateChanged(); });   // redraws the views
    return toggle;
}

ControlPtr OpacityForm::MakeProneToggle()
{
    const auto toggle = MakeToggle("ButtonProne", "Prone", Icon::Prone, "Turns Prone View of the axial slices On/Off.");
    bindings.Bind(toggle, &Field::FlipAnteriorPosterior);
    axialControls.push_back(toggle);
    return toggle;
}

// Makes the row of buttons that change the views or open a tool.
ControlPtr OpacityForm::MakeToggles()
{
    bindings.Bind(Button2D, &Field::Show2DView);
    bindings.Bind(Button3D, &Field::Show3DView);
    ConnectTool(ButtonAOI, ToolForm::QevTool);
    std::vector<ControlPtr> row{MakeScrollToggle(), ButtonAOI, MakeWireframeToggle(), Button2D, Button3D};
    std::ranges::copy(MakeToolToggles(), std::back_inserter(row));
    row.push_back(MakeProneToggle());
    return Centred(Row(row));
}

// Makes the toggles that open and close a tool, except ButtonAOI, which the constructor has made.
std::vector<ControlPtr> OpacityForm::MakeToolToggles()
{
    const struct {
        ToolForm tool;
        const char *name, *caption;
        int icon;
        const char* tooltip;
    } table[] = {
        {ToolForm::DrawTools, "ButtonDraw", "Draw", Icon::Draw, "Turns the draw mode for the axial view On/Off."},
        {ToolForm::Drill, "ButtonDrill", "Drill", Icon::Drill, "Opens and closes the Drill Tool."},
        {ToolForm::Proximity, "ButtonProximity", "Proximity", Icon::Proximity, "Opens and closes the Proximity Tool."},
        {ToolForm::Displacement, "ButtonDeform", "Deform", Icon::Deform, "Opens and closes the Deformation Tool."},
        {ToolForm::Smudge, "ButtonSmudge", "Smudge", Icon::Smudge, "Opens and closes the Smudge Tool."}};
    std::vector<ControlPtr> toggles;
    for (const auto& row : table) {
        const auto toggle = MakeToggle(row.name, row.caption, row.icon, row.tooltip);
        ConnectTool(toggle, row.tool);
        toggles.push_back(toggle);
    }
    return toggles;
}

// Makes a slider, below its caption, that stretches the template in the axial view along one axis. While both axes are
// linked, it stretches the other one equally.
ControlPtr OpacityForm::MakeStretchSlider(const char* name, const char* caption, const char* tooltip,
                                          float Field::*stretch, float Field::*otherStretch)
{
    constexpr int roomForLinkBox = 75;   // the box "Link" is between the two sliders
    const auto slider = MakeSlider<IncrementalSlider>(name, (width - roomForLinkBox) / 2, tooltip);
    constexpr float unstretched = 1, least = 0, greatest = 2;
    bindings.Bind(slider, stretch, unstretched, least, greatest);
    // This must come after Bind, whose handler first changes `stretch`.
    Listen(slider->valueChanged, [stretch, otherStretch](auto, float) {
        ChangeDrawSettings([stretch, otherStretch](CurrentDrawSettings& settings) {
            if (settings.LinkStretches)
                settings.*otherStretch = settings.*stretch;
        });
    });

    const auto label = MakeLabel(slider->name + "Label", slider->width, caption, Label::Centred, slider->GetTooltip());
    axialControls.push_back(slider);
    axialLabels.push_back(label);
    return Column({Centred(label), slider});
}

// Makes the box "Link", below its caption. While it is ticked, each of the two sliders beside it changes both
// stretches.
ControlPtr OpacityForm::MakeLinkBox()
{
    const char* const tooltip = "Links the horizontal and vertical stretching.";
    constexpr auto noBoundValue = nullptr;
    constexpr bool isInverted = false, inPictureStyle = true;
    const auto box = MakeControl<CheckBox>("Linked", 0, 0, noBoundValue, isInverted, inPictureStyle);
    const auto label = MakeLabel("LinkedLabel", WidthOfText, "Link", Label::Centred, tooltip);
    box->SetTooltip(tooltip);
    bindings.Bind(box, &Field::LinkStretches);
    axialControls.push_back(box);
    axialLabels.push_back(label);
    return Column({label, Centred(box)});
}

// Makes both sliders that stretch the axial view, and between them the box that links them.
ControlPtr OpacityForm::MakeStretchSliders()
{
    const ControlPtr linkBox = MakeLinkBox();
    const ControlPtr horizontal =
        MakeStretchSlider("HorizontalSlider", "2D Horizontal", "Stretches the template horizontally.",
                          &Field::Magnify2DX, &Field::Magnify2DY);
    const ControlPtr vertical = MakeStretchSlider("VerticalSlider", "2D Vertical", "Stretches the template vertically.",
                                                  &Field::Magnify2DY, &Field::Magnify2DX);
    constexpr int spacing = 4;
    return MakeControl<CenterPriorityLayout>(horizontal, linkBox, vertical, spacing);
}

// Lets the slider move the camera of the 3D view. `setPosition` takes the position of the slider, from 0 to 1.
void OpacityForm::MoveCameraWith(const std::shared_ptr<Slider>& slider, void (Camera::*setPosition)(double))
{
    Listen(slider->valueChanged, [setPosition](auto, float position) {
        if (const auto camera = CameraMap.Find("MainView"))
            (*camera.*setPosition)(position);
    });
}

// Makes the slider that rotates the axial view.
std::shared_ptr<Slider> OpacityForm::MakeRotationSlider()
{
    const auto slider = MakeSlider("RotationSlider", FullSliderWidth(width), "Rotates the axial slice.");
    constexpr float unrotated = 0, leastDegrees = -180, greatestDegrees = 180;
    bindings.Bind(slider, &Field::ViewRoll, unrotated, leastDegrees, greatestDegrees);
    axialControls.push_back(slider);
    return slider;
}

std::shared_ptr<Slider> OpacityForm::MakeOpacitySlider3D(const char* name, const char* tooltip, float Field::*opacity)
{
    const auto slider = MakeSlider<IncrementalSlider>(name, FullSliderWidth(width), tooltip);
    BindOpacity(slider, opacity);
    return slider;
}

// Makes a row for each slider that has its caption at the left, and lets the sliders change the camera or the settings.
// "3D Brightness" is the opacity of the template.
std::vector<ControlPtr> OpacityForm::MakeSliderRows()
{
    MoveCameraWith(CenterDistanceSlider, &Camera::SetDistanceSlider);
    MoveCameraWith(SliderRoll, &Camera::SetRollSlider);
    const auto templateOpacitySlider = MakeOpacitySlider3D(
        "Opacity3DBezier", "Changes the opacity of the template in 3D.", &Field::StructureOpacity3D);
    const auto scanOpacitySlider =
        MakeOpacitySlider3D("Opacity3DScan", "Changes the opacity of the scans in 3D.", &Field::SliceAlpha3D);
    const std::vector<SliderRow> table{
        {SliderRow::AxialView, "RotationLabel", "2D Rotate", MakeRotationSlider()},
        {SliderRow::View3D, "CenterDistanceLabel", "3D Distance", CenterDistanceSlider},
        {SliderRow::View3D, "LabelRoll", "3D Roll", SliderRoll},
        {SliderRow::View3D, "Opacity3DBezierLabel", "3D Brightness", templateOpacitySlider},
        {SliderRow::View3D, "Opacity3DScanLabel", "3D Scans", scanOpacitySlider}};

    std::vector<ControlPtr> rows;
    const int labelWidth = CommonLabelWidth(table);
    for (const auto& [view, labelName, caption, slider] : table) {
        const auto label = MakeLabel(labelName, labelWidth, caption, Label::Right, slider->GetTooltip());
        rows.push_back(Row({label, Stretched(slider)}));
        if (view == SliderRow::AxialView)
            axialLabels.push_back(label);
    }
    return rows;
}

}
