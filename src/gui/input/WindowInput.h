#pragma once

#include "platform/Input.h"

namespace osmara {

// The main loop hands every message of the window to this: mouse messages go to the mouse input thread, keys and
// characters to the control with the keyboard focus, and keys to the hotkeys as well. Others do nothing here.
// `keys` are those held when the message was made.
void DispatchInput(const WindowMessage& message, const KeyTable& keys);

}
