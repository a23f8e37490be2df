#pragma once

#include "foundation/Instance.h"
#include "gui/forms/QuestionForm.h"

#include <array>
#include <atomic>
#include <deque>
#include <functional>

namespace osmara {

class PictureControl;

// The buttons of a message box, as bits. The callback gets the number of the bit.
enum MessageButtons {
    OkButton = 1,
    YesButton = 2,
    NoButton = 4,
    CancelButton = 8,
    AcceptButton = 16,
    DeclineButton = 32
};
inline constexpr int OkAnswer = 0, YesAnswer = 1, NoAnswer = 2, CancelAnswer = 3, AcceptAnswer = 4, DeclineAnswer = 5;

// The program's only message box. While it is shown, nothing behind it can be clicked, and further messages wait.
// Waiting messages that ask nothing are shown together. If a message comes again before it was answered, it is shown
// only once, and the latest caller gets the answer.
class MessageBoxForm : public QuestionForm {
public:
    MessageBoxForm(String name, int top, int left, int width, int height);
    void Connect() override;

    using Callback = std::function<void(int answer)>;   // on the mouse input thread

    // Can be called from any thread, and returns at once.
    void Show(String caption, String message, int buttons, Callback callback);
    using Form::Show;
    void Hide() override;       // afterwards, the next message is shown
    bool HasMessages() const;   // whether a message is shown or will be shown; main thread only

    bool HitTest(const MouseEventArgs&) const override { return !hidden; }
    void OnMouseMove(MouseEventArgs& event) override;
    void OnLeftClick(MouseEventArgs& event) override { event.handled = true; }

private:
    struct Message {
        String caption, text;
        int buttons = 0;
        Callback callback;
        bool IsNotice() const { return buttons == OkButton && !callback; }
        bool HasTextsOf(const Message& other) const { return caption == other.caption && text == other.text; }
    };
    void Add(Message message);
    bool CanJoinShown(const Message& message) const;
    void ReplaceShown(Message message);
    void AddToQueue(Message message);
    static Message Join(const Message& first, const Message& second);
    void PresentNext();
    void Present(Message message);
    void MakeButtons(int shownButtons);
    void Fill(const Message& message);
    void OnButton(int answer);

    const std::shared_ptr<PictureControl> icon;

    std::shared_ptr<Control> messageArea;   // only the main thread uses this, the buttons and queuedMessages
    std::array<std::shared_ptr<PictureButton>, 6> buttons;
    std::deque<Message> queuedMessages;
    std::atomic<int> messagesToAdd = 0;   // messages from other threads that have not been added yet

    Mutex lock;   // guards `shown`. The main thread reads its texts without the lock: no other thread changes them.
    Message shown;
};

inline Instance<MessageBoxForm> MessageBoxFormInstance;
bool IsMessageShown();

// Shows a message or a question to the user. May be called on any thread. If there is no message box, the text is only
// logged.
void ShowMessageBox(const String& caption, const String& message, int buttons = OkButton,
                    MessageBoxForm::Callback callback = {});

}
