#include "tools/windowing/WindowingForm.h"

#include "gui/FormParts.h"
#include "gui/input/HotkeyManager.h"
#include "gui/tasks/FrameRequest.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/TextBox.h"
#include "platform/Input.h"
#include "registration/FormConstants.h"
#include "template/OpenScene.h"
#include "tools/windowing/ClipDirections.h"
#include "tools/windowing/WindowHistogram.h"
#include "volume/VolumeRenderer.h"

namespace osmara {

// Positions of the clip plane along each axis of the volume, which reaches from 0 to 1.
static constexpr float MiddleOfVolume = 0.5f, FirstClipPosition = -1, LastClipPosition = 2;

static constexpr int DefaultShader = VolumeRenderer::TransferFunction;

// The sliders change members of this form, `band` and `clipAmount`. Handlers pass these values on to the scan and the
// ray caster.
WindowingForm::WindowingForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox),
      histogramView(MakeControl<WindowHistogram>("HistogramView", 0, 0, width - 180, 150)),
      peelingDepthSlider(MakeSlider("SBandSlider", 250)),
      clipDirection(MakeControl<DropDownBox>("ClipDirection", 0, 0, 150)),
      shaderList(MakeControl<DropDownBox>("VolumeShaders", 0, 0, 150)),
      playToggle(MakeControl<ToggleButton>("ButtonVideo", 0, 0, "Play")),
      synchronizeToggle(MakeControl<ToggleButton>("ButtonSynchronize", 0, 0, "Synch")),
      playSpeed(MakeControl<TextBox>("TextVideoSpeed", 0, 0, 75, SingleLine, WithoutWordWrap, TextEdit::KeepCase)),
      trimSelector(MakeControl<DropDownBox>("TrimSelector", 0, 0, 125)),
      volumeToggle(MakeControl<ToggleButton>("VolumeRender", 0, 0, "Volume")),
      clipLabel(MakeLabel("ClipLabel", 90, "Clip: ", Label::Right)), clipSlider(MakeSlider("ClipAmount", 250))
{
    SetTooltips();
    FillLists();
    playSpeed->SetText("10.0");

    constexpr float defaultBand = 0.01f;   // how deep inside the body the rays begin; 1 is the volume's size
    peelingDepthSlider->Bind(band, defaultBand, 0, 1);
    clipSlider->Bind(clipAmount, MiddleOfVolume, FirstClipPosition, LastClipPosition);
    volumeToggle->Bind(VolumeRenderFlag);
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

// `peelingDepthSlider` determines how deep inside the body the rays begin, and `trimSelector` from where this is
// measured: from the surface of the body ("Confocal") or from the eye ("Oblique").
void WindowingForm::SetTooltips()
{
    trimSelector->SetTooltip("Changes the sampling distance and type to start beyond the surface.");
    peelingDepthSlider->SetTooltip("Changes the sampling distance to start beyond the surface.");
    volumeToggle->SetTooltip("Turn Volume Rendering On/Off.");
    playToggle->SetTooltip("Turn Playing Volumes as a 4D data set On/Off.");
    synchronizeToggle->SetTooltip("Synchronize the TransferFunction across all of the frames.");
    shaderList->SetTooltip("A list of the available Volume Rendering Methods.");
}

// The values of the list of shaders are those of VolumeRenderer::Mode. In the other lists, text and value are the same.
void WindowingForm::FillLists()
{
    trimSelector->AddItem("Confocal");
    trimSelector->AddItem("Oblique");
    trimSelector->SelectFirst(WithoutSignal);

    const auto addShader = [this](const char* text, VolumeRenderer::Mode mode) {
        shaderList->AddItem({.text = text, .value = String(int(mode))});
    };
    addShader("MIP", VolumeRenderer::MaximumIntensity);
    addShader("Unmodified", VolumeRenderer::Grey);
    addShader("Simple", VolumeRenderer::TransferFunction);
    shaderList->SelectByValue(String(DefaultShader), WithoutSignal);

    clipDirection->AddItem("None");
    for (const ClipDirection& side : ClipDirections)
        clipDirection->AddItem(side.name);
    clipDirection->SelectFirst(WithoutSignal);
}

void WindowingForm::Connect()
{
    Form::Connect();
    SetText("Volume Visualization");
    ConnectControls();
    SetContent(Column({Row({FixedSize(trimSelector), Stretched(peelingDepthSlider)}),
                       Row({clipLabel, FixedSize(clipDirection), Stretched(clipSlider)}), Row({volumeToggle}),
                       MakeControl<StretchFullLayout>(histogramView)},
                      DoubleSpacer()));

    // Ctrl+F8 opens and closes the form.
    constexpr int f8 = Key::F1 + 7;   // the codes of the function keys are consecutive
    HotkeyManager::Get()->Register({.virtualKey = f8, .ctrl = true}, [](HotkeyInfo&, unsigned) {
        if (const auto form = WindowingFormInstance.Get())
            form->ToggleVisible(InFront);
    });
}

// --- What the controls do

void WindowingForm::OnBandChanged(float band)
{
    if (const auto scan = GetSelectedVolume())
        scan->band = band;
    histogramView->UpdateTransferFunction();
}

void WindowingForm::ConnectControls()
{
    Listen(peelingDepthSlider->valueChanged, [this](auto, float value) { OnBandChanged(value); });
    Listen(trimSelector->changed, [this](auto, const String& value) { OnTrimChanged(value); });
    Listen(shaderList->changed, [this](auto, const String& value) { OnShaderChanged(value); });
    Listen(playToggle->changed, [](auto, bool isOn) { OnPlayToggled(isOn); });
    Listen(synchronizeToggle->changed, [](auto, bool isOn) { OnSynchronizeToggled(isOn); });
    Listen(playSpeed->changed, [](auto, const String& speed) { OnVideoSpeedChanged(speed); });
    Listen(clipDirection->changed, [this](auto, auto) { UpdateClip(); });
    Listen(clipSlider->valueChanged, [this](auto, float) { UpdateClip(); });
}

// `value` is empty if the user has closed the drop-down list without a choice.
void WindowingForm::OnTrimChanged(const String& value)
{
    if (value.empty())
        trimSelector->SelectFirst(WithoutSignal);
    UseObliqueFlag = value == "Oblique";
}

// `value` is a VolumeRenderer::Mode as text, or empty if the user has closed the drop-down list without a choice.
void WindowingForm::OnShaderChanged(const String& value)
{
    const String mode = value.empty() ? String(DefaultShader) : value;
    if (value.empty())
        shaderList->SelectByValue(mode, WithoutSignal);
    if (const auto scene = DataSynkInstance.Get(); scene && mode.IsInteger())
        scene->volumeRenderer->SetMode(mode.ToInt());
}

// Plays the volumes like the frames of a film. When this ends, only the first one stays visible.
void WindowingForm::OnPlayToggled(bool isOn)
{
    const auto scans = GetVolumeSet();
    if (!scans)
        return;
    scans->cine.playing = isOn;
    if (isOn)
        return;
    constexpr int firstVolume = 0;
    scans->HideTexturesFrom(firstVolume);   // hides all
    scans->cine.frame = firstVolume;
    if (const auto volume = scans->GetTexture(firstVolume)) {
        volume->Show();
        scans->SelectTexture(volume);
    }
}

// While this is on, the film shows every volume with the colours and the value window of the first one. The volumes
// keep these when it is switched off.
void WindowingForm::OnSynchronizeToggled(bool isOn)
{
    const auto scans = GetVolumeSet();
    if (!scans)
        return;
    scans->cine.synchroniseWindows = isOn;
    if (!isOn)
        for (const auto& scan : scans->GetTextures())
            scan->UpdateTransferFunction();
}

void WindowingForm::OnVideoSpeedChanged(const String& speed)
{
    constexpr double defaultFramesPerSecond = 10;
    if (const auto scans = GetVolumeSet())
        scans->cine.framesPerSecond = speed.IsDouble() ? speed.ToDouble() : defaultFramesPerSecond;
}

// --- The clip plane

// The ray caster expects a point of the plane. It has the same coordinate along all axes, so that `amount` applies to
// whichever axis the direction is along.
static RendererClipState MakeClipState(const String& direction, float amount)
{
    const glm::dvec4 point(glm::dvec3(amount), 1);
    return {.enabled = direction != "None", .normal = ClipDirectionNormal(direction), .amount = point};
}

// The user may close a drop-down list without a choice. Its value is then empty.
static void SelectFirstIfEmpty(DropDownBox& list)
{
    if (list.GetSelectedValue().empty())
        list.SelectFirst(WithoutSignal);
}

// Passes the selected direction and `clipAmount` on to the ray caster. After a change of the direction, the plane
// begins in the middle of the volume. Any thread: the lock keeps controls and ray caster consistent.
void WindowingForm::UpdateClip()
{
    MutexLock guard(clipLock);
    SelectFirstIfEmpty(*clipDirection);
    const String direction = clipDirection->GetSelectedValue();
    const int directionIndex = ClipDirectionIndex(direction);
    if (directionIndex != lastClipDirection) {
        lastClipDirection = directionIndex;
        clipAmount = MiddleOfVolume;
    }
    shownClip = MakeClipState(direction, clipAmount);
    RendererClip.Set(shownClip);
    RequestFrame();
}

static bool IsSameClip(const RendererClipState& first, const RendererClipState& second)
{
    return first.enabled == second.enabled && first.normal == second.normal && first.amount == second.amount;
}

// Shows in the controls which side the ray caster cuts. Called once a frame, because presets change the ray caster's
// clip plane without these controls.
void WindowingForm::UpdateClipControls()
{
    MutexLock guard(clipLock);
    const RendererClipState clip = RendererClip.Get();
    if (!IsSameClip(clip, shownClip))
        ShowClip(clip);
}

// Sets the direction and the amount in the controls. Call this while clipLock is held.
void WindowingForm::ShowClip(const RendererClipState& clip)
{
    shownClip = clip;
    lastClipDirection = NearestClipDirection(clip);   // otherwise the next UpdateClip would reset the amount
    const bool isCut = lastClipDirection >= 0;
    clipDirection->SelectByValue(isCut ? ClipDirections[lastClipDirection].name : "None", WithoutSignal);
    clipAmount = float(clip.amount.x);   // all coordinates are the same, see MakeClipState
    RequestFrame();
}

// --- Each frame

// Runs even while the form is hidden, because the VR commands for clipping use its values.
void WindowingForm::Update()
{
    UpdateClipControls();
    Form::Update();
}

// Only ray casting uses most of these settings.
void WindowingForm::EnableControls(bool isFilmPlaying)
{
    const bool isRayCasting = VolumeRenderFlag;
    trimSelector->disabled = peelingDepthSlider->disabled = shaderList->disabled = clipDirection->disabled =
        !isRayCasting;
    const bool isClipping = isRayCasting && clipDirection->GetSelectedValue() != "None";
    clipLabel->disabled = clipSlider->disabled = !isClipping;
    playSpeed->disabled = !isFilmPlaying;
}

// Called once a frame while the form is visible. Shows what other controls, presets or the game controller have
// changed.
void WindowingForm::OnUpdate()
{
    const auto scans = GetVolumeSet();
    if (!scans || !GetOpenBodyArea())
        return;
    if (const auto scan = GetSelectedVolume(); scan && band != scan->band) {
        band = scan->band;   // which `peelingDepthSlider` shows
        RequestFrame();
    }
    const char* const bandOrigin = UseObliqueFlag ? "Oblique" : "Confocal";   // see SetTooltips
    if (trimSelector->GetSelectedValue() != bandOrigin)
        trimSelector->SelectByValue(bandOrigin, WithoutSignal);
    playToggle->SetState(scans->cine.playing);
    synchronizeToggle->SetState(scans->cine.synchroniseWindows);
    EnableControls(scans->cine.playing);
}

}
