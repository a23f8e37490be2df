#pragma once

#include "platform/Input.h"

namespace osmara::KeyboardState {

// Whether a key was held when the window sent the message that is being handled. May be called on any thread. The keys
// are listed in platform/Input.h.
bool IsHeld(int key);

void Update(const KeyTable& keys);   // main thread, before each message is handled
KeyTable LatestKeys();               // as of the last Update

// From now on, IsHeld uses this table on the calling thread. Only the mouse input thread needs this, because it may
// handle a message long after it was sent.
void SetForThisThread(const KeyTable& keys);

}
