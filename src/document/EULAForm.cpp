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

constexpr int acceptPicture = 177, declinePicture = 178;   // numbers of picture resources
constexpr bool stretchesLines = !ControlGroup::Direct;     // gives all lines the full width

// Makes the controls. Connect then places them, and ShowText fills the group with the lines of the text.
EULAForm::EULAForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithoutCloseBox),
      labelGroup(MakeControl<VerticalControlGroup>("LabelGroup", 0, 0, 0, 0, stretchesLines)),
      textArea(MakeControl<ScrollingControl>("EULAText", 0, 0, width, height)),
      acceptButton(MakeToolButton("Accept", "Accept", acceptPicture)),
      declineButton(MakeToolButton("Decline", "Decline", declinePicture))
{
}

// Places the text, which can be scrolled, above the two buttons.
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
    movableHorizontally = movableVertically = false;   // the form stays in the middle of the window
}

// Shows the form with this text. When the user has accepted or declined, `newOnResult` is called, instead of the
// function from an earlier call.
void EULAForm::ShowText(const String& text, std::function<void(int answer)> newOnResult)
{
    constexpr bool raise = true;
    Show(raise);
    onResult = std::move(newOnResult);
    ReplaceLines(text);
    textArea->SetContent(labelGroup);
    Relayout();
}

// Makes a label for each line of the text.
void EULAForm::ReplaceLines(const String& text)
{
    labelGroup->ClearChildren();
    const ControlGroup::LayoutPause pause(labelGroup);   // until the end of this function
    constexpr int unlimitedWidth = 0;                    // the text is only split at its line breaks
    constexpr int roomForScrollBar = 30;
    const int labelWidth = textArea->width - roomForScrollBar;
    int number = 0;
    for (const String& line : GuiFont->WrapText(text, unlimitedWidth)) {
        ++number;
        labelGroup->AddAsChild(MakeControl<Label>("Label_" + String(number), 0, 0, labelWidth, line, Label::Left));
    }
}

// Called on the mouse input thread, when the user has pressed one of the buttons. Passes the answer on to the function
// from ShowText, on the main thread. The task's name appears in the log.
void EULAForm::Answer(const String& taskName, int answer)
{
    Hide();
    PostToGuiThread(taskName, [form = std::static_pointer_cast<EULAForm>(shared_from_this()), answer] {
        if (form->onResult)
            form->onResult(answer);
    });
}

}
