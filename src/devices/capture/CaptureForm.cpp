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

// The boxes show the grabber's current values. They stay empty if there is none.
CaptureForm::CaptureForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox),
      inputWidth(MakeNumberBox("TextWidth", IsDigitChar)), inputHeight(MakeNumberBox("TextHeight", IsDigitChar)),
      outputLeft(MakeNumberBox("OutputLeft", IsSignedDigitChar)),
      outputTop(MakeNumberBox("OutputTop", IsSignedDigitChar)), outputWidth(MakeNumberBox("OutputWidth", IsDigitChar)),
      outputHeight(MakeNumberBox("OutputHeight", IsDigitChar))
{
    const auto grabber = GetGrabber();
    if (!grabber)
        return;
    const VideoRectangle output = grabber->overlay.Get();
    inputWidth->SetText(String::Format("%u", grabber->GetCaptureSize().x));
    inputHeight->SetText(String::Format("%u", grabber->GetCaptureSize().y));
    outputLeft->SetText(String(output.left));
    outputTop->SetText(String(output.top));
    outputWidth->SetText(String(int(output.width)));
    outputHeight->SetText(String(int(output.height)));
}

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
    const auto unusedInputList = MakeControl<DropDownBox>("Input", 0, 0, 100);   // always empty
    SetContent(
        Column({row("LabelInput", "Input: ", unusedInputList), row("LabelWidth", "Input Width: ", inputWidth),
                row("LabelHeight", "Input Height: ", inputHeight), MakeButtons(),
                row("LabelOutputLeft", "Output Left: ", outputLeft), row("LabelOutputTop", "Output Top: ", outputTop),
                row("LabelOutputWidth", "Output Width: ", outputWidth),
                row("LabelOutputHeight", "Output Height: ", outputHeight), NullSpacer()}));
}

// All of these buttons do the same: they restart the capture. "Resume" is always disabled.
std::shared_ptr<Control> CaptureForm::MakeButtons()
{
    const auto makeButton = [this](const char* buttonName, const char* caption) {
        const auto button = MakeControl<Button>(buttonName, 0, 0, caption);
        Listen(button->clicked, [this](auto) { OnButton(); });
        return button;
    };
    const auto resume = makeButton("ButtonResume", "Resume");
    resume->Disable();
    return Row({makeButton("ButtonReset", "Reset"), makeButton("ButtonPause", "Pause"), resume,
                makeButton("ButtonSceenshot", "Shot")});
}

// The text may have more digits than an int, and pasted text may even have letters. Then the result is the nearest
// possible number, or 0.
static int ReadNumber(const TextBox& box, int lowest = 0)
{
    constexpr int decimal = 10;
    const long long number = std::strtoll(box.GetText().c_str(), nullptr, decimal);
    return int(std::clamp<long long>(number, lowest, INT_MAX));
}

// Applies and saves the numbers in all boxes. Called after each key press.
void CaptureForm::Apply()
{
    const auto grabber = GetGrabber();
    if (!grabber)
        return;
    // First the width, while the height stays as it is, and then the height.
    grabber->SetCaptureSize(ReadNumber(*inputWidth), grabber->GetCaptureSize().y);
    grabber->SetCaptureSize(grabber->GetCaptureSize().x, ReadNumber(*inputHeight));
    grabber->overlay.Set({.left = ReadNumber(*outputLeft, INT_MIN),
                          .top = ReadNumber(*outputTop, INT_MIN),
                          .width = unsigned(ReadNumber(*outputWidth)),
                          .height = unsigned(ReadNumber(*outputHeight))});
    grabber->SaveSettings();
}

void CaptureForm::OnButton()
{
    const auto grabber = GetGrabber();
    if (!grabber)
        return;
    grabber->Restart();
    grabber->RefreshCaptureInfo();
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
