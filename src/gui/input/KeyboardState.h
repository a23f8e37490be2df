#pragma once

#include "platform/Input.h"

namespace osmara::KeyboardState {

// Which keys are held, as of the message that is being handled. Any thread may ask. Keys are those of platform/Input.h.
bool IsHeld(int key);

void Update(const KeyTable& keys);   // main thread, before each message is handled
KeyTable Current();

// The mouse input thread handles messages later: from now on the calling thread gets its answers from this table.
void KeepForThisThread(const KeyTable& keys);

}
