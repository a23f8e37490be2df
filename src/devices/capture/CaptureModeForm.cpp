#include "devices/capture/CaptureModeForm.h"

#include "gui/layouts/Layouts.h"
#include "gui/widgets/Button.h"

namespace osmara {

CaptureModeForm::CaptureModeForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithoutCloseBox),
      revertButton(MakeControl<Button>("RevertButton", 0, 0, "Revert"))
{
}

// The document handles `reverted`: it ends the capture mode, and shows the hidden forms again.
void CaptureModeForm::Connect()
{
    Form::Connect();
    Listen(revertButton->clicked, [this](auto) { reverted(); });
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(MakeControl<FixedSizeLayout>(revertButton));
    SetContent(layout);
}

}
