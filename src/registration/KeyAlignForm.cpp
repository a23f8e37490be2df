#include "registration/KeyAlignForm.h"

#include "document/Features.h"
#include "gl/text/Font.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/layouts/WrappingColumns.h"
#include "gui/widgets/Label.h"
#include "registration/BodyArea3DView.h"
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

using Modes = CurrentDrawSettings;

constexpr int Margin = 10;

ControlPtr MakeGroup(const char* name, const char* heading, const std::vector<ControlPtr>& buttons)
{
    const auto label = MakeControl<Label>(name, 0, 0, 4 * GuiMetrics().GetLineHeight(), "", Label::Left);
    label->marginLeft = label->marginRight = 0;   // makes room for the longest word
    label->SetText(heading);
    return Column({label, Column(buttons)}, TinySpacer());
}

bool IsAligning(const CurrentDrawSettings& settings)
{
    return settings.AlignAnatomy || settings.AlignImages;
}

// The element BodySurfaceId is a frame around the template. It shows the template's rotation and scale, even if no
// structure is visible.
void ShowFrameWhileAligning(const CurrentDrawSettings& settings)
{
    const bool isAligning = IsAligning(settings);
    ElementManager::SetVisible(ElementManager::GetElement(BodySurfaceId, true), true, true, isAligning, isAligning,
                               true);
}

void Zoom(double factor)
{
    ZoomKeyViews(factor);
    if (const auto camera = CameraMap.Find("MainView"))
        camera->Change([&](CameraPose& pose) { pose.Distance /= factor; });
}

}

KeyAlignForm::KeyAlignForm(String name, int top, int left, int width, int height)
    : MinimalForm(std::move(name), top, left, width, height),
      axial(MakeControl<KeyAlignView>("KeyAxialAlign", AxialPlane))
{
    layer = std::numeric_limits<int>::min();
    canFloat = false;
}

void KeyAlignForm::Connect()
{
    MinimalForm::Connect();
    const auto views =
        MakeControl<QuadLayout>(axial, MakeControl<BodyArea3DView>("Key3DAlign", 0, 0, 256, 256, "BodyArea"),
                                MakeControl<KeyAlignView>("KeySagittalAlign", SagittalPlane),
                                MakeControl<KeyAlignView>("KeyCoronalAlign", CoronalPlane), 4);
    SetContent(Row({MakeColumn(), MakeControl<StretchFullLayout>(views)}));

    if (const auto root = RootControl.Get())
        root->AddChild(MakeForm(ReorientFormInstance, "ReorientForm", GuiHeight() / 2, 600, 400, 75));
}

std::shared_ptr<Control> KeyAlignForm::MakeColumn()
{
    const auto mode = [this](const std::shared_ptr<PictureToggleButton>& toggle, Mode field) {
        bindings.Bind(toggle, field);
        Listen(toggle->switchedOn, [field](auto, bool) { OnModeChecked(field); });
        return toggle;
    };
    const auto action = [this](const std::shared_ptr<PictureButton>& button, auto handler) {
        Listen(button->clicked, [handler](auto) { handler(); });
        return button;
    };
    const auto toggle = [](auto... arguments) { return MakeToolButton<PictureToggleButton>(arguments...); };

    const auto pan = mode(MakePanButton(), &Modes::PanViews);
    const auto rotate =
        mode(toggle("ButtonRotateMode", "Rotate", 270, "Toggles the ability to rotate the views to orient them."),
             &Modes::RotateViews);
    const auto anatomy =
        mode(toggle("AlignModeButton", "Anatomy", 150, "Toggles the ability to align or just view the alignment."),
             &Modes::AlignAnatomy);
    const auto images = mode(toggle("ButtonAlignTextureMode", "Images", 153,
                                    "Toggles the ability to align or just view the alignment of the scan."),
                             &Modes::AlignImages);
    const auto track = mode(
        toggle("ButtonPanMode", "Track", 164, "Toggles re-centering the view whenever a new coordinate is chosen."),
        &Modes::FollowClick);
    Listen(anatomy->changed, [](auto, bool) { OnAnatomyChanged(); });
    Listen(images->changed, [](auto, bool) { OnImagesChanged(); });

    const auto reorient =
        action(MakeToolButton("ButtonReorient", "Reorient", 168,
                              "Chooses a primary orientation for the images.  (Use the Body Area or Images.)"),
               [] {
                   if (const auto form = ReorientFormInstance.Get())
                       form->Show(true);
               });
    const auto reset = action(
        MakeToolButton("ButtonReset", "Reset", 170, "Reset the current alignment to the original configuration."),
        OnReset);
    const auto close = action(MakeToolButton("ButtonClose", "Close", 178, "Close the Quad View."), [this] { Hide(); });

    const auto groups = MakeControl<WrappingColumns>(8);
    groups->AddContent(
        MakeGroup("LabelControls", "View Controls",
                  {pan, rotate, action(MakeZoomInButton(), OnZoomIn), action(MakeZoomOutButton(), OnZoomOut)}));
    groups->AddContent(MakeGroup("LabelAlignments", "Align", {anatomy, images, reorient}));
    groups->AddContent(MakeGroup("LabelReset", "Reset Alignment", {reset}));
    groups->AddContent(MakeGroup("LabelTrack", "Track Position", {track}));
    groups->AddContent(MakeAutoButton());
    groups->AddContent(MakeControl<AlignLayout>(AlignLayout::Bottom, close));
    return groups;
}

// --- The buttons

void KeyAlignForm::OnModeChecked(Mode chosen)
{
    ChangeDrawSettings([chosen](CurrentDrawSettings& settings) {
        const bool wasAligning = IsAligning(settings);
        for (const Mode mode :
             {&Modes::FollowClick, &Modes::PanViews, &Modes::RotateViews, &Modes::AlignAnatomy, &Modes::AlignImages})
            settings.*mode = mode == chosen;
        if (wasAligning)
            ShowFrameWhileAligning(settings);
    });
}

void KeyAlignForm::OnAnatomyChanged()
{
    ChangeDrawSettings([](CurrentDrawSettings& settings) {
        settings.AlignImages = false;
        ShowFrameWhileAligning(settings);
    });
}

void KeyAlignForm::OnImagesChanged()
{
    ChangeDrawSettings([](CurrentDrawSettings& settings) {
        settings.AlignAnatomy = false;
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

void KeyAlignForm::OnReset()
{
    RunOnGuiThread("KeyAlignForm::OnReset", [] {
        if (const auto scene = DataSynkInstance.Get())
            scene->AskToResetAlignment([] { OnModeChecked(nullptr); });
    });
}

// --- Showing and hiding

void KeyAlignForm::Show(bool)
{
    TakeKeyboardFocus();
    if (const auto volumes = FindForm(ToolForm::Volume))
        volumes->Hide();
    ChangeDrawSettings([](CurrentDrawSettings& settings) { settings.AlignAnatomy = settings.PanViews = false; });
    MinimalForm::Show(true);   // also sorts the forms by layer, which puts this one behind all others
}

void KeyAlignForm::Hide()
{
    ChangeDrawSettings([](CurrentDrawSettings& settings) {
        settings.AlignAnatomy = settings.AlignImages = settings.PanViews = false;
        ShowFrameWhileAligning(settings);
    });
    if (GetKeyboardFocus().get() == this)
        DropKeyboardFocus();
    MinimalForm::Hide();
}

// --- Each frame

// A toolbar that always stays visible would cover the first buttons and the handles, so the form then begins below it.
void KeyAlignForm::FillWindow()
{
    const auto toolbar = std::dynamic_pointer_cast<MinimalForm>(FindForm(ToolForm::Search));
    const int wantedTop =
        toolbar && !toolbar->IsHidden() && !toolbar->GetAutoHide() ? std::max(toolbar->Bottom(), Margin) : Margin;
    const glm::ivec3 wanted(wantedTop, GuiWidth() - 2 * Margin, GuiHeight() - wantedTop - Margin);
    if (std::exchange(filled, wanted) != wanted)
        SetBounds(wanted.x, Margin, wanted.y, wanted.z);
}

void KeyAlignForm::OnUpdate()
{
    FillWindow();
    bindings.Update();
}

void KeyAlignForm::DrawOverlay()
{
    const auto area = GetOpenBodyArea();
    if (area && SmallFont && area->IsBetweenSlices(area->GetCurrentSliceNumber()))
        SmallFont->DrawText(Color::White, axial->left + 20, axial->top + 20, "Between Osmara Slices");
}

}
