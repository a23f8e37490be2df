#pragma once

#include "platform/Input.h"

namespace osmara::KeyboardState {

// Which keys are held, as of the message that is being handled. Any thread may ask. Keys are those of platform/Input.h.
bool IsHeld(int key);
bool IsToggled(int key);   // Caps Lock and its like

void Update(const KeyTable& keys);   // main thread, before each message is handled

}
