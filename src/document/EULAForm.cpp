#include "document/EULAForm.h"

#include "gl/text/Font.h"
#include "gui/ControlGroup.h"
#include "gui/FormParts.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/Label.h"

namespace osmara {

constexpr int acceptPicture = 177, declinePicture = 178;

EULAForm::EULAForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, false),
      labelGroup(MakeControl<VerticalControlGroup>("LabelGroup", 0, 0, 0, 0, false)),
      textArea(MakeControl<ScrollingControl>("EULAText", 0, 0, width, height)),
      acceptButton(MakeToolButton("Accept", "Accept", acceptPicture)),
      declineButton(MakeToolButton("Decline", "Decline", declinePicture))
{
}

void EULAForm::Connect()
{
    Form::Connect();
    SetText("End User License Agreement");
    textArea->SetContent(labelGroup);
    textArea->Show(false);
    Listen(acceptButton->clicked, [this](auto) { Answer("Accepted EULA", AcceptAnswer); });
    Listen(declineButton->clicked, [this](auto) { Answer("Declined EULA", DeclineAnswer); });

    const auto buttons = Row({acceptButton, declineButton}, MakeControl<Spacer<32, 16>>("Spacing"));
    SetContent(MakeControl<BottomPriorityLayout>(MakeControl<StretchFullLayout>(textArea), Centred(buttons), 4));
    movableHorizontally = movableVertically = false;
}

void EULAForm::ShowText(const String& text, std::function<void(int answer)> newOnResult)
{
    Show(true);
    onResult = std::move(newOnResult);
    labelGroup->ClearChildren();
    {
        const ControlGroup::LayoutPause batch(labelGroup);
        int number = 0;
        for (const String& line : GuiFont->WrapText(text, -1))
            labelGroup->AddAsChild(
                MakeControl<Label>("Label_" + String(++number), 0, 0, textArea->width - 30, line, Label::Left));
    }
    textArea->SetContent(labelGroup);
    Relayout();
}

void EULAForm::Answer(const String& taskName, int answer)
{
    Hide();
    PostToGuiThread(taskName, [form = std::static_pointer_cast<EULAForm>(shared_from_this()), answer] {
        if (form->onResult)
            form->onResult(answer);
    });
}

}
