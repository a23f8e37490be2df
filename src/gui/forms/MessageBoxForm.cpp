#include "gui/forms/MessageBoxForm.h"

#include "foundation/Log.h"
#include "gui/FormParts.h"
#include "gui/WindowGeometry.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/PictureControl.h"
#include "gui/widgets/Slider.h"

namespace osmara {

constexpr int besideMessage = 68;   // margins, icon and gap

MessageBoxForm::MessageBoxForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, false),
      icon(MakeControl<PictureControl>("MessageIcon", 0, 0, 32, 32)),
      label(MakeControl<Label>("MessageLabel", 0, 0, width - 20, "", Label::Left)),
      scroller(MakeControl<ScrollingControl>("MessageScroller", 0, 0, 0, 0)),
      buttons{MakeToolButton("Button_OK", "OK", 177),         MakeToolButton("Button_YES", "Yes", 177),
              MakeToolButton("Button_NO", "No", 178),         MakeToolButton("Button_CANCEL", "Cancel", 178),
              MakeToolButton("Button_ACCEPT", "Accept", 177), MakeToolButton("Button_DECLINE", "Decline", 178)}
{
    icon->SetResourcePicture(179);
    AddChild(icon);
    AddChild(label);
    for (const auto& button : buttons) {
        button->hidden = button != buttons[OkAnswer];
        AddChild(button);
    }
    content = MakeControl<VerticalLayout>();
}

void MessageBoxForm::Connect()
{
    Form::Connect();
    for (int i = 0; i < int(buttons.size()); ++i)
        Listen(buttons[i]->clicked, [this, i](auto) { OnButton(i); });
}

void MessageBoxForm::Show(String caption, String message, int shownButtons, Callback newCallback)
{
    Log("CAPTION = " + caption);
    Log("MESSAGE = " + message);
    Log("MBTYPE = " + String(shownButtons));
    RunOnGuiThread("MessageBoxForm::Show",
                   [self = SharedFromThisAs<MessageBoxForm>(), caption = std::move(caption),
                    message = std::move(message), shownButtons, newCallback = std::move(newCallback)] {
                       self->Present(caption, message, shownButtons, newCallback);
                   });
}

void MessageBoxForm::Present(const String& caption, const String& message, int shownButtons, Callback newCallback)
{
    SetText(caption);
    for (size_t i = 0; i < buttons.size(); ++i)
        buttons[i]->hidden = !(shownButtons >> i & 1);
    Arrange(FitMessage(message));
    CentreInWindow();
    {
        MutexLock guard(lock);
        callback.swap(newCallback);   // the former one dies after the lock, as the argument
    }
    Show(true);
}

// The buttons must stay in the window: a long message gets wider, and what still does not fit scrolls.
std::shared_ptr<Control> MessageBoxForm::FitMessage(const String& message)
{
    const int roomAcross = GuiWidth() - 120, roomDown = GuiHeight() - buttons[0]->height - 80;
    scroller->SetContent(nullptr);
    RemoveChild(scroller);
    RemoveChild(label);
    for (const int labelWidth : {std::max(GuiWidth() / 4 - besideMessage, 100), GuiWidth() / 2, roomAcross}) {
        label->width = labelWidth;
        label->SetText(message);
        if (label->height <= roomDown) {
            AddChild(label);
            return label;
        }
    }
    scroller->SetContent(label);
    scroller->SetBounds(0, 0, roomAcross + scroller->verticalScrollbar->width + 2, roomDown);
    scroller->ResetScroll();
    AddChild(scroller);
    return scroller;
}

void MessageBoxForm::Arrange(const std::shared_ptr<Control>& shownMessage)
{
    const auto messageRow = MakeControl<HorizontalLayout>();
    messageRow->AddContent(MakeControl<FixedSizeLayout>(icon));
    messageRow->AddContent(QuadSpacer());
    messageRow->AddContent(MakeControl<FixedSizeLayout>(shownMessage));

    const auto buttonRow = MakeControl<HorizontalLayout>();
    buttonRow->AddContent(DefaultSpacer());
    for (const auto& button : buttons)
        if (!button->hidden) {
            buttonRow->AddContent(button);
            buttonRow->AddContent(DefaultSpacer());
        }

    content->EmptyChildList();
    content->AddChild(messageRow);   // stretched, it would give icon and message the whole width each
    content->AddChild(DefaultSpacer());
    content->AddChild(MakeControl<AlignLayout>(AlignLayout::CentreHorizontally, buttonRow));
    width = shownMessage->width + besideMessage;
    height = 20;   // the content makes it higher
    Relayout();
}

void MessageBoxForm::OnButton(int answer)
{
    Hide();
    Callback called;
    {
        MutexLock guard(lock);
        called = callback;
    }
    if (called)
        called(answer);
}

void MessageBoxForm::OnMouseMove(MouseEventArgs& event)
{
    Form::OnMouseMove(event);
    event.handled = true;
}

void ShowMessageBox(const String& caption, const String& message, int buttons, MessageBoxForm::Callback callback)
{
    if (const auto box = MessageBoxFormInstance.Get())
        box->Show(caption, message, buttons, std::move(callback));
    else
        Log(caption + ": " + message);
}

}
