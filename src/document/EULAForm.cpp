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
    : Form(std::move(name), top, left, width, height, WithoutCloseBox),
      labelGroup(MakeControl<VerticalControlGroup>("LabelGroup", 0, 0, 0, 0, !ControlGroup::Direct)),
      textArea(MakeControl<ScrollingControl>("EULAText", 0, 0, width, height)),
      acceptButton(MakeToolButton("Accept", "Accept", acceptPicture)),
      declineButton(MakeToolButton("Decline", "Decline", declinePicture))
{
}

// Places the text above the two buttons. The text can be scrolled.
void EULAForm::Connect()
{
    Form::Connect();
    SetText("End User License Agreement");
    constexpr bool raise = false;
    textArea->SetContent(labelGroup);
    textArea->Show(raise);
    Listen(acceptButton->clicked, [this](auto) { Answer("Accepted EULA", AcceptAnswer); });
    Listen(declineButton->clicked, [this](auto) { Answer("Declined EULA", DeclineAnswer); });

    const auto gapBetweenButtons = MakeControl<Spacer<32, 16>>("Spacing");
    const auto buttons = Centred(Row({acceptButton, declineButton}, gapBetweenButtons));
    constexpr int gapAboveButtons = 4;
    SetContent(MakeControl<BottomPriorityLayout>(MakeControl<StretchFullLayout>(textArea), buttons, gapAboveButtons));
    movableHorizontally = movableVertically = false;
}

// Replaces the text, and shows the form. `newOnResult` is called when the user has accepted or declined.
void EULAForm::ShowText(const String& text, std::function<void(int answer)> newOnResult)
{
    constexpr bool raise = true;
    Show(raise);
    onResult = std::move(newOnResult);
    labelGroup->ClearChildren();
    {
        const ControlGroup::LayoutPause pause(labelGroup);
        constexpr int splitOnlyAtLineBreaks = 0, roomForScrollBar = 30;
        const int labelWidth = textArea->width - roomForScrollBar;
        int number = 0;
        for (const String& line : GuiFont->WrapText(text, splitOnlyAtLineBreaks)) {
            ++number;
            labelGroup->AddAsChild(MakeControl<Label>("Label_" + String(number), 0, 0, labelWidth, line, Label::Left));
        }
    }
    textArea->SetContent(labelGroup);
    Relayout();
}

// Called on the mouse input thread, when the user has pressed one of the buttons.
void EULAForm::Answer(const String& taskName, int answer)
{
    Hide();
    PostToGuiThread(taskName, [form = std::static_pointer_cast<EULAForm>(shared_from_this()), answer] {
        if (form->onResult)
            form->onResult(answer);
    });
}

}
