#include "devices/capture/CaptureForm.h"

#include "devices/capture/CaptureRGB.h"
#include "gui/FormParts.h"
#include "gui/layouts/Arrange.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/TextBox.h"

#include <climits>

namespace osmara {

// Null if there is no frame grabber.
static std::shared_ptr<CaptureRGB> GetGrabber()
{
    return std::dynamic_pointer_cast<CaptureRGB>(CaptureDevice.Get());
}

static std::shared_ptr<TextBox> MakeNumberBox(const char* name, int (*allowedCharacters)(int))
{
    constexpr int width = 100;
    constexpr bool multiLine = false, wordWrap = false;
    const auto box = MakeControl<TextBox>(name, 0, 0, width, multiLine, wordWrap, TextEdit::KeepCase);
    box->charFilter = allowedCharacters;
    return box;
}

// Makes the boxes. Connect then places them.
CaptureForm::CaptureForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox),
      inputWidth(MakeNumberBox("TextWidth", IsDigitChar)), inputHeight(MakeNumberBox("TextHeight", IsDigitChar)),
      outputLeft(MakeNumberBox("OutputLeft", IsSignedDigitChar)),
      outputTop(MakeNumberBox("OutputTop", IsSignedDigitChar)), outputWidth(MakeNumberBox("OutputWidth", IsDigitChar)),
      outputHeight(MakeNumberBox("OutputHeight", IsDigitChar))
{
    ShowCurrentValues();
}

// Without a grabber, the boxes stay empty.
void CaptureForm::ShowCurrentValues()
{
    const auto grabber = GetGrabber();
    if (!grabber)
        return;
    const glm::uvec2 input = grabber->GetCaptureSize();
    inputWidth->SetText(String::Format("%u", input.x));
    inputHeight->SetText(String::Format("%u", input.y));
    const VideoRectangle output = grabber->overlay.Get();
    outputLeft->SetText(String(output.left));
    outputTop->SetText(String(output.top));
    outputWidth->SetText(String(int(output.width)));
    outputHeight->SetText(String(int(output.height)));
}

// "Input" is the size of the source, and "Output" where the video is drawn in the window.
void CaptureForm::Connect()
{
    Form::Connect();
    SetText("Overlay Settings");
    for (const auto& box : {inputWidth, inputHeight, outputLeft, outputTop, outputWidth, outputHeight})
        Listen(box->changed, [this](auto, auto) { Apply(); });

    const auto row = [](const char* labelName, const char* caption, const ControlPtr& control) {
        constexpr int captionWidth = 150;
        return Captioned(labelName, caption, captionWidth, FixedSize(control));
    };
    // Always empty, because the grabber selects its input by itself.
    const auto inputList = MakeControl<DropDownBox>("Input", 0, 0, 100);
    SetContent(
        Column({row("LabelInput", "Input: ", inputList), row("LabelWidth", "Input Width: ", inputWidth),
                row("LabelHeight", "Input Height: ", inputHeight), MakeButtons(),
                row("LabelOutputLeft", "Output Left: ", outputLeft), row("LabelOutputTop", "Output Top: ", outputTop),
                row("LabelOutputWidth", "Output Width: ", outputWidth),
                row("LabelOutputHeight", "Output Height: ", outputHeight), NullSpacer()}));
}

// Whatever these buttons are called, each of them restarts the capture. "Resume" is always disabled.
std::shared_ptr<Control> CaptureForm::MakeButtons()
{
    const auto makeRestartButton = [this](const char* buttonName, const char* caption) {
        const auto button = MakeControl<Button>(buttonName, 0, 0, caption);
        Listen(button->clicked, [this](auto) { RestartCapture(); });
        return button;
    };
    const auto resume = makeRestartButton("ButtonResume", "Resume");
    resume->Disable();
    return Row({makeRestartButton("ButtonReset", "Reset"), makeRestartButton("ButtonPause", "Pause"), resume,
                makeRestartButton("ButtonSceenshot", "Shot")});
}

// The text may have more digits than an int, and pasted text may even have letters. Then the result is the nearest
// possible number, or 0.
static int ReadNumber(const TextBox& box, int lowest = 0)
{
    constexpr int decimal = 10;
    const long long number = std::strtoll(box.GetText().c_str(), nullptr, decimal);
    return int(std::clamp<long long>(number, lowest, INT_MAX));
}

// Returns where the video is to be drawn in the window.
VideoRectangle CaptureForm::ReadOutput() const
{
    constexpr int anyPosition = INT_MIN;   // the video may begin outside the window, at a negative position
    return {.left = ReadNumber(*outputLeft, anyPosition),
            .top = ReadNumber(*outputTop, anyPosition),
            .width = unsigned(ReadNumber(*outputWidth)),
            .height = unsigned(ReadNumber(*outputHeight))};
}

// Applies and saves the numbers in all boxes. Called after each key press.
void CaptureForm::Apply()
{
    const auto grabber = GetGrabber();
    if (!grabber)
        return;
    // The width comes first, because SetCaptureSize then reads again which heights are possible.
    grabber->SetCaptureSize(ReadNumber(*inputWidth), grabber->GetCaptureSize().y);
    grabber->SetCaptureSize(grabber->GetCaptureSize().x, ReadNumber(*inputHeight));
    grabber->overlay.Set(ReadOutput());
    grabber->SaveSettings();
}

// Restart may select another input, so the numbers in the boxes are then applied to that one.
void CaptureForm::RestartCapture()
{
    const auto grabber = GetGrabber();
    if (!grabber)
        return;
    grabber->Restart();
    grabber->RefreshCaptureInfo();   // reads the possible sizes, to which Apply limits the numbers
    Apply();
}

// Runs in each frame. The settings are only for grabbers with the library of CaptureInterface.h.
void CaptureForm::OnUpdate()
{
    const auto device = CaptureDevice.Get();
    if (device && device->kind != CaptureBase::RGB)
        Hide();
}

}
