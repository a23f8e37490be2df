#include "gui/WindowInput.h"

#include "gui/Control.h"
#include "gui/HotkeyManager.h"
#include "gui/KeyboardState.h"
#include "gui/MouseInput.h"

namespace osmara {

static bool IsModifier(int key)
{
    return key == Key::Shift || key == Key::Ctrl || key == Key::Alt || key == Key::LeftAlt || key == Key::RightAlt;
}

void DispatchInput(const WindowMessage& message, const KeyTable& keys)
{
    KeyboardState::Update(keys);

    const auto focused = Control::GetKeyboardFocus();
    const int key = static_cast<int>(message.wParam);
    switch (message.number) {
    case Message::KeyDown:
    case Message::SystemKeyDown:
        if (focused)
            focused->OnKey(256 + key);
        if (!IsModifier(key))
            HotkeyManager::Get()->OnKeyDown(key);   // whether or not the control used it
        break;
    case Message::Character:
        if (focused)
            focused->OnKey(key);
        break;
    default:
        if (message.IsMouse())
            PostMouseMessage(message);
    }
}

}
