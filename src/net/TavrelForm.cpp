#include "net/TavrelForm.h"

#include "devices/capture/CaptureBase.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/widgets/Label.h"
#include "net/ServerInterface.h"

namespace osmara {

constexpr int labelWidth = 600;

TavrelForm::TavrelForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, true),
      updates(MakeControl<Label>("LabelUpdates", 0, 0, labelWidth, "Updates: no server", Label::Left)),
      texts(MakeControl<Label>("LabelTexts", 0, 0, labelWidth, "Texts: no server", Label::Left)),
      grabbed(MakeControl<Label>("LabelGrabbed", 0, 0, labelWidth, "Grabbed: 0", Label::Left)),
      drawn(MakeControl<Label>("LabelDrawn", 0, 0, labelWidth, "Drawn: 0", Label::Left))
{
}

void TavrelForm::Connect()
{
    Form::Connect();
    SetText("Network Status");
    SetContent(CaptureDevice.Get() ? Column({updates, texts, grabbed, drawn}) : Column({updates, texts}));
}

static void Write(Label& label, const String& text)
{
    if (label.GetFullText() != text)
        label.SetText(text);
}

void TavrelForm::OnUpdate()
{
    if (const auto grabber = CaptureDevice.Get()) {
        Write(*grabbed, String::Format("Grabbed: %u", grabber->framesGrabbed.load()));
        Write(*drawn, String::Format("Drawn: %u", grabber->framesDrawn.load()));
    }
    const auto servers = ServerInterfaceInstance.Get();
    if (!servers || servers->ServerCount() == 0)
        return;
    Write(*updates, servers->IsUpdateRunning() ? "Updates: running" : "Updates: none");
    Write(*texts, servers->IsConnected() ? "Texts: connected" : "Texts: the server can't be reached");
}

std::shared_ptr<Control> MakeTavrelForm()
{
    return MakeForm(TavrelFormInstance, "TavrelForm", 100, 445, 768, 90);
}

}
