#include "gui/input/WindowInput.h"

#include "gui/Control.h"
#include "gui/input/HotkeyManager.h"
#include "gui/input/KeyboardState.h"
#include "gui/input/MouseInput.h"
#include "gui/tasks/RunCatchingExceptions.h"

namespace osmara {

static bool IsModifier(int key)
{
    return key == Key::Shift || key == Key::Ctrl || key == Key::Alt || key == Key::LeftAlt || key == Key::RightAlt;
}

// `code` is a character if it is below 256, otherwise 256 + a virtual key.
static void SendToFocusedControl(unsigned code)
{
    if (const auto focused = Control::GetKeyboardFocus())
        RunCatchingExceptions("Control::OnKey", [&] { focused->OnKey(code); });
}

// The keys go to the control with the keyboard focus, and then to the hotkeys, even if that control has handled them.
static void HandleKeyDown(int virtualKey)
{
    SendToFocusedControl(256 + virtualKey);
    if (!IsModifier(virtualKey))
        RunCatchingExceptions("HotkeyManager::OnKeyDown", [&] { HotkeyManager::Get()->OnKeyDown(virtualKey); });
}

// Runs on the main thread. A letter causes two messages: one for its key, and one for the character.
void DispatchInput(const WindowMessage& message, const KeyTable& keys)
{
    KeyboardState::Update(keys);   // first, because the handlers check which keys are held

    const int keyOrCharacter = static_cast<int>(message.wParam);
    switch (message.number) {
    case Message::KeyDown:
    case Message::SystemKeyDown:
        HandleKeyDown(keyOrCharacter);
        break;
    case Message::Character:
        SendToFocusedControl(keyOrCharacter);
        break;
    default:
        if (message.IsMouse())
            PostMouseMessage(message);
    }
}

}
