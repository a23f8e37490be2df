#include "registration/KeyForm.h"

#include "document/Features.h"
#include "document/GLDocument.h"
#include "foundation/Settings.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/layouts/Spacer.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Label.h"
#include "registration/FormConstants.h"
#include "registration/KeyAlignForm.h"
#include "registration/KeyAlignView.h"
#include "registration/ReorientForm.h"
#include "registration/ToolButtons.h"
#include "structures/ElementManager.h"
#include "template/DataSynk.h"

#include <utility>

namespace osmara {

constexpr struct {
    const char* text;
    glm::dmat4 orientation;
} MainViews[] = {{"Axial", AxialPlane}, {"Sagittal", SagittalPlane}, {"Coronal", CoronalPlane}};

constexpr int PlaneBoxWidth = 120, MinNameWidth = 146;   // GUI pixels

KeyForm::KeyForm(String name, int top, int left, int width, int height)
    : MinimalForm(std::move(name), top, left, width, height), structureName(MakeLabel("LabelText", WidthOfText, "")),
      planeBox(MakeControl<DropDownBox>("DropDownMainView", 0, 0, PlaneBoxWidth)),
      quadView(MakeToolButton<PictureToggleButton>("EnableAlignButton", "QuadView", Icon::FourViews,
                                                   "Open the alignment tool."))
{
}

void KeyForm::Connect()
{
    MinimalForm::Connect();
    SetText("Key");
    const auto views = MakeControl<EqualHorizontalLayout>(ViewSpacing);
    views->AddContent(MakeControl<KeyAlignView>("KeySagittal", SagittalPlane));
    views->AddContent(MakeControl<KeyAlignView>("KeyCoronal", CoronalPlane));
    SetContent(Column({MakeTopLine(), MakeControl<StretchFullLayout>(Row({MakeButtonColumn(), views}))}));
    Dock();
}

static void MoveSlice(void (BodyArea::*upOrDown)())
{
    if (const auto area = GetOpenBodyArea())
        (*area.*upOrDown)();
}

// Makes the line with the name of the highlighted structure on the left, and the main view's plane on the right.
std::shared_ptr<Control> KeyForm::MakeTopLine()
{
    constexpr auto noGap = nullptr;
    structureName->SetTooltip("The name of the currently highlighted structure.");
    structureName->fitToWidth = true;
    const auto spacer = MakeControl<Spacer<MinNameWidth, 0>>("Spacer");   // keeps the column at least this wide
    const auto nameColumn = Column({Stretched(structureName), spacer}, noGap);
    constexpr int spacing = 4;
    return MakeControl<RightPriorityLayout>(nameColumn, MakePlaneChoice(), spacing);
}

// Makes the drop-down box with the planes of the main 2D view, and its caption.
std::shared_ptr<Control> KeyForm::MakePlaneChoice()
{
    const auto label =
        MakeLabel("LabelMainView", WidthOfText, "Main View: ", Label::Right, "The orientation of the current 2D view.");
    planeBox->SetTooltip("Changes the orientation of the current 2D view.");
    for (const auto& view : MainViews)
        planeBox->AddItem(view.text);
    planeBox->SelectFirst(WithoutSignal);
    Listen(planeBox->changed, [this](auto, const String& chosen) { OnMainViewChanged(chosen); });
    constexpr auto noGap = nullptr;
    return Row({label, FixedSize(planeBox)}, noGap);
}

// Makes the column with the buttons for the slices and the quad view, and "Auto" if that is enabled.
std::shared_ptr<Control> KeyForm::MakeButtonColumn()
{
    const auto up = MakeToolButton("UpSlice", "Up", Icon::SliceUp, "Move up the body one slice.");
    const auto down = MakeToolButton("DownSlice", "Down", Icon::SliceDown, "Move down the body one slice.");
    Listen(up->clicked, [](auto) { MoveSlice(&BodyArea::SliceUp); });
    Listen(down->clicked, [](auto) { MoveSlice(&BodyArea::SliceDown); });
    Listen(quadView->changed, [this](auto, bool isOn) { OnQuadViewToggled(isOn); });

    constexpr auto noGap = nullptr;   // except for the spacers
    return Column(
        {up, DefaultSpacer(), down, QuadSpacer(), QuadSpacer(), quadView, QuadSpacer(), QuadSpacer(), MakeAutoButton()},
        noGap);
}

void KeyForm::OnQuadViewToggled(bool isOn)
{
    const auto form = FindForm(ToolForm::QuadView);
    if (!form)
        return;
    if (isOn)
        form->Show(InFront);
    else
        form->Hide();
}

// Places the panel at the left edge of the screen, behind which it slides while it isn't used. In windowed mode there
// is no such edge, so it stays visible.
void KeyForm::Dock()
{
    DockBack();   // if the user has turned the panel into an ordinary form, with "Movable" in its menu
    SetDockSide(Settings::FullScreen ? DockedLeft : Undocked);
    Relayout();
}

// --- The main view's plane

// Shows the chosen plane in the main 2D view. If the user has closed the list without a choice, `chosen` is empty, and
// the view becomes axial.
void KeyForm::OnMainViewChanged(const String& chosen)
{
    if (chosen.empty())
        planeBox->SelectFirst(WithoutSignal);   // "Axial"
    const auto area = GetOpenBodyArea();
    if (!area)
        return;
    for (const auto& view : MainViews)
        if (planeBox->GetSelectedText() == view.text)
            area->placement.Change([&](TemplatePlacement& placement) { placement.viewOrientation = view.orientation; });
}

// Updates the drop-down box only if the plane has changed. Otherwise a new choice of the user could be undone before it
// is applied.
void KeyForm::UpdatePlaneBox()
{
    const auto area = GetOpenBodyArea();
    // Always exactly one of those in MainViews.
    const glm::dmat4 orientation = area ? area->placement.Get().viewOrientation : AxialPlane;
    for (const auto& view : MainViews)
        if (view.orientation == orientation && shownPlane != view.text) {
            shownPlane = view.text;
            planeBox->SelectByText(view.text, WithoutSignal);
        }
}

// --- Each frame

// Called in each frame. Shows what was changed elsewhere: the current slice, the highlighted structure, whether the
// quad view is open, and the plane of the main view.
void KeyForm::OnUpdate()
{
    const auto document = Document.Get();
    const auto scene = DataSynkInstance.Get();
    const bool hasSlice = document && document->bodyAreaActive && scene;
    SetText(hasSlice ? "Key - " + String(scene->GetCurrentSlice()) : String("Key"));

    const String selected = ElementManager::GetSelectedText();
    if (selected != structureName->GetFullText())
        structureName->SetText(selected);
    quadView->SetState(IsShown(ToolForm::QuadView));
    UpdatePlaneBox();

    const bool isAtLowerEdge = Bottom() == GuiHeight();
    if (!IsFloating() && !isAtLowerEdge)   // as after the window was resized
        SetTop(GuiHeight() - height);
    MinimalForm::OnUpdate();
}

// --- In the program

// Adds the panel "Key" and the quad view. Both get their final places only when they are shown.
void AddKeyViews(FeatureTable& table)
{
    table.forms[ToolForm::Key].make = [] {
        constexpr int left = 0, width = 640, height = 350;
        const int top = GuiHeight() - 200;   // until ShowKeys moves the panel to the lower edge of the window
        return MakeForm(KeyFormInstance, "KeyForm", top, left, width, height);
    };
    table.forms[ToolForm::QuadView].make = [] {
        constexpr int margin = 10;   // until the first frame, in which the form fills the window by itself
        return MakeForm(KeyAlignFormInstance, "KeyAlignForm", margin, margin, GuiWidth() - 2 * margin,
                        GuiHeight() - 2 * margin);
    };
    table.forms[ToolForm::QuadView].onAttached = AddReorientForm;
    // Called when the user has opened a body area; the panel is the same for all of them.
    table.openingSteps[OpeningStep::ShowKeys] = [](int /*bodyArea*/) {
        if (const auto form = KeyFormInstance.Get()) {
            form->Dock();                               // may change the height
            form->SetTop(GuiHeight() - form->height);   // at the lower edge of the window
            form->Show(InFront);
        }
    };
}

}
