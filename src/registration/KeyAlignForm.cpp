#include "registration/KeyAlignForm.h"

#include "document/Features.h"
#include "gl/text/Font.h"
#include "gui/WindowGeometry.h"
#include "gui/layouts/Arrange.h"
#include "gui/layouts/WrappingColumns.h"
#include "gui/widgets/Label.h"
#include "registration/BodyArea3DView.h"
#include "registration/FormConstants.h"
#include "registration/KeyAlignView.h"
#include "registration/ReorientForm.h"
#include "registration/ToolButtons.h"
#include "structures/ElementManager.h"
#include "template/ChangeDrawSettings.h"
#include "template/DataSynk.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace osmara {
namespace {

constexpr int Margin = 10;   // GUI pixels between the form and the edges of the window

// Makes a column of buttons below a heading, which is as wide as they are.
ControlPtr MakeGroup(const char* name, const char* heading, const std::vector<ControlPtr>& buttons)
{
    const int buttonWidth = 4 * GuiMetrics().GetLineHeight();   // as in MakeToolButton
    const auto label = MakeControl<Label>(name, 0, 0, buttonWidth, "", Label::Left);
    label->marginLeft = label->marginRight = 0;   // otherwise the longest word would not fit
    label->SetText(heading);                      // wraps the heading, so the margins must be set before
    return Column({label, Column(buttons)}, TinySpacer());
}

// What the user can switch on with the buttons that BindMode connects: only one of these at a time.
constexpr bool CurrentDrawSettings::*AllModes[] = {
    &CurrentDrawSettings::FollowClick, &CurrentDrawSettings::PanViews, &CurrentDrawSettings::RotateViews,
    &CurrentDrawSettings::AlignAnatomy, &CurrentDrawSettings::AlignImages};

bool IsAligning(const CurrentDrawSettings& settings)
{
    return settings.AlignAnatomy || settings.AlignImages;
}

// The element BodySurfaceId is a frame around the template. It shows the template's rotation and scale, even if no
// structure is visible.
void ShowFrameWhileAligning(const CurrentDrawSettings& settings)
{
    constexpr bool createIfMissing = true;
    const auto frame = ElementManager::GetElement(BodySurfaceId, createIfMissing);
    ElementManager::SetVisible(frame, IsAligning(settings));
}

// Enlarges the slices and the 3D scene by this factor.
void Zoom(double factor)
{
    ZoomKeyViews(factor);
    if (const auto camera = CameraMap.Find("MainView"))
        camera->Change([&](CameraPose& pose) { pose.Distance /= factor; });
}

}

// Of the four views, only the axial one is a member: DrawOverlay writes a warning into it.
KeyAlignForm::KeyAlignForm(String name, int top, int left, int width, int height)
    : MinimalForm(std::move(name), top, left, width, height),
      axial(MakeControl<KeyAlignView>("KeyAxialAlign", AxialPlane))
{
    layer = std::numeric_limits<int>::min();   // behind all other forms
    canFloat = false;
}

void KeyAlignForm::Connect()
{
    MinimalForm::Connect();
    const auto scene = MakeControl<BodyArea3DView>("Key3DAlign", 0, 0, 256, 256, "BodyArea");
    const auto sagittal = MakeControl<KeyAlignView>("KeySagittalAlign", SagittalPlane);
    const auto coronal = MakeControl<KeyAlignView>("KeyCoronalAlign", CoronalPlane);
    const auto views = MakeControl<QuadLayout>(axial, scene, sagittal, coronal, ViewSpacing);
    SetContent(Row({MakeButtonColumn(), MakeControl<StretchFullLayout>(views)}));
}

// Lets the toggle show and change this field of the draw settings. Switching it on switches all other modes off.
void KeyAlignForm::BindMode(const std::shared_ptr<PictureToggleButton>& toggle, Mode field)
{
    bindings.Bind(toggle, field);
    Listen(toggle->switchedOn, [field](auto, bool) { OnModeChecked(field); });
}

// Makes the buttons that move the views, but neither the template nor the scans.
std::shared_ptr<Control> KeyAlignForm::MakeViewGroup()
{
    const auto pan = MakePanButton();
    const auto rotate = MakeToolButton<PictureToggleButton>("ButtonRotateMode", "Rotate", Icon::Rotate,
                                                            "Toggles the ability to rotate the views to orient them.");
    BindMode(pan, &CurrentDrawSettings::PanViews);
    BindMode(rotate, &CurrentDrawSettings::RotateViews);

    const auto zoomIn = MakeZoomInButton(), zoomOut = MakeZoomOutButton();
    Listen(zoomIn->clicked, [](auto) { OnZoomIn(); });
    Listen(zoomOut->clicked, [](auto) { OnZoomOut(); });
    return MakeGroup("LabelControls", "View Controls", {pan, rotate, zoomIn, zoomOut});
}

// Makes the buttons with which the user aligns the template (the "anatomy") with the scans (the "images").
std::shared_ptr<Control> KeyAlignForm::MakeAlignGroup()
{
    const auto anatomy = MakeToolButton<PictureToggleButton>(
        "AlignModeButton", "Anatomy", Icon::Anatomy, "Toggles the ability to align or just view the alignment.");
    const auto images =
        MakeToolButton<PictureToggleButton>("ButtonAlignTextureMode", "Images", Icon::Images,
                                            "Toggles the ability to align or just view the alignment of the scan.");
    BindMode(anatomy, &CurrentDrawSettings::AlignAnatomy);
    BindMode(images, &CurrentDrawSettings::AlignImages);
    for (const auto& toggle : {anatomy, images})   // the frame around the template is hidden when both are off
        Listen(toggle->switchedOff, [](auto, bool) { ChangeDrawSettings(ShowFrameWhileAligning); });

    const auto reorient =
        MakeToolButton("ButtonReorient", "Reorient", Icon::Orientation,
                       "Chooses a primary orientation for the images.  (Use the Body Area or Images.)");
    Listen(reorient->clicked, [](auto) {
        if (const auto form = ReorientFormInstance.Get())
            form->Show(InFront);
    });
    return MakeGroup("LabelAlignments", "Align", {anatomy, images, reorient});
}

// Makes the groups of buttons at the left edge. They wrap into several columns if the window is low.
std::shared_ptr<Control> KeyAlignForm::MakeButtonColumn()
{
    constexpr int spacing = 8;
    const auto groups = MakeControl<WrappingColumns>(spacing);
    groups->AddContent(MakeViewGroup());
    groups->AddContent(MakeAlignGroup());

    const auto reset = MakeToolButton("ButtonReset", "Reset", Icon::Reset,
                                      "Reset the current alignment to the original configuration.");
    Listen(reset->clicked, [](auto) { OnReset(); });
    groups->AddContent(MakeGroup("LabelReset", "Reset Alignment", {reset}));

    const auto track = MakeToolButton<PictureToggleButton>(
        "ButtonPanMode", "Track", Icon::Follow, "Toggles re-centering the view whenever a new coordinate is chosen.");
    BindMode(track, &CurrentDrawSettings::FollowClick);
    groups->AddContent(MakeGroup("LabelTrack", "Track Position", {track}));

    groups->AddContent(MakeAutoButton());

    const auto close = MakeToolButton("ButtonClose", "Close", Icon::Stop, "Close the Quad View.");
    Listen(close->clicked, [this](auto) { Hide(); });
    groups->AddContent(MakeControl<AlignLayout>(AlignLayout::Bottom, close));
    return groups;
}

// --- The buttons

// Called when a mode was switched on: switches all others off. Null switches all of them off.
void KeyAlignForm::OnModeChecked(Mode chosen)
{
    ChangeDrawSettings([chosen](CurrentDrawSettings& settings) {
        const bool mayChangeFrame = IsAligning(settings);   // `chosen` is already on, and the former mode still is
        for (const Mode mode : AllModes)
            settings.*mode = mode == chosen;
        if (mayChangeFrame)
            ShowFrameWhileAligning(settings);
    });
}

void KeyAlignForm::OnZoomIn()
{
    Zoom(ZoomStep);
}
void KeyAlignForm::OnZoomOut()
{
    Zoom(1 / ZoomStep);
}

// When the user has confirmed the reset, also switches all modes off.
void KeyAlignForm::OnReset()
{
    RunOnGuiThread("KeyAlignForm::OnReset", [] {
        if (const auto scene = DataSynkInstance.Get())
            scene->AskToResetAlignment([] { OnModeChecked(nullptr); });
    });
}

// --- Showing and hiding

// The parameter of the base class, whether to raise the form, is ignored: this form is always behind all others.
void KeyAlignForm::Show(bool)
{
    TakeKeyboardFocus();
    if (const auto volumes = FindForm(ToolForm::Volume))   // "Volumes" fills the window, too
        volumes->Hide();
    ChangeDrawSettings([](CurrentDrawSettings& settings) { settings.AlignAnatomy = settings.PanViews = false; });
    MinimalForm::Show(InFront);   // sorts all forms by their layer, of which this form has the lowest
}

// Also ends the alignment, so that a later drag in the form "Key" doesn't move the template or the scans by accident.
void KeyAlignForm::Hide()
{
    ChangeDrawSettings([](CurrentDrawSettings& settings) {
        settings.AlignAnatomy = settings.AlignImages = settings.PanViews = false;
        ShowFrameWhileAligning(settings);   // hides the frame
    });
    if (GetKeyboardFocus().get() == this)
        DropKeyboardFocus();
    MinimalForm::Hide();
}

// --- Each frame

// A toolbar that always stays visible would cover the first buttons and the handles, so the form then begins below it.
void KeyAlignForm::FillWindow()
{
    const auto toolbar = std::dynamic_pointer_cast<MinimalForm>(FindForm(ToolForm::Toolbar));
    const bool isToolbarFixed = toolbar && !toolbar->IsHidden() && !toolbar->GetAutoHide();
    const int newTop = isToolbarFixed ? std::max(toolbar->Bottom(), Margin) : Margin;
    const int newWidth = GuiWidth() - 2 * Margin, newHeight = GuiHeight() - newTop - Margin;

    const glm::ivec3 newBounds(newTop, newWidth, newHeight);
    if (newBounds == filledBounds)   // as in most frames
        return;
    filledBounds = newBounds;
    SetBounds(newTop, Margin, newWidth, newHeight);
}

void KeyAlignForm::OnUpdate()
{
    FillWindow();
    bindings.Update();
}

// Warns in the axial view if its slice is between two slices of the template.
void KeyAlignForm::DrawOverlay()
{
    const auto area = GetOpenBodyArea();
    constexpr int textMargin = 20;
    if (area && SmallFont && area->IsBetweenSlices(area->GetCurrentSliceNumber()))
        SmallFont->DrawText(Color::White, axial->left + textMargin, axial->top + textMargin, "Between Osmara Slices");
}

}
