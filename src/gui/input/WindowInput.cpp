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

static void SendToFocused(unsigned code)
{
    if (const auto focused = Control::GetKeyboardFocus())
        RunCatchingExceptions("Control::OnKey", [&] { focused->OnKey(code); });
}

void DispatchInput(const WindowMessage& message, const KeyTable& keys)
{
    KeyboardState::Update(keys);

    const int key = static_cast<int>(message.wParam);
    switch (message.number) {
    case Message::KeyDown:
    case Message::SystemKeyDown:
        SendToFocused(256 + key);
        if (!IsModifier(key))   // even if the focused control has handled the key
            RunCatchingExceptions("HotkeyManager::OnKeyDown", [&] { HotkeyManager::Get()->OnKeyDown(key); });
        break;
    case Message::Character:
        SendToFocused(key);
        break;
    default:
        if (message.IsMouse())
            PostMouseMessage(message);
    }
}

}
