#include "gui/input/KeyboardState.h"

#include "foundation/Relaxed.h"

#include <optional>

namespace osmara::KeyboardState {

static constinit std::array<Relaxed<uint8_t>, 256> latestKeys{};   // as of the latest message of the window
static thread_local std::optional<KeyTable> keysOfThisThread;      // used instead, if SetForThisThread was called

static uint8_t StateOf(int key)
{
    const int index = key & 255;
    return keysOfThisThread ? (*keysOfThisThread)[index] : uint8_t(latestKeys[index]);
}

void Update(const KeyTable& keys)
{
    for (size_t key = 0; key < keys.size(); ++key)
        latestKeys[key] = keys[key];
}

// Returns a copy of the keys as of the latest message of the window, whatever SetForThisThread has set.
KeyTable LatestKeys()
{
    KeyTable keys;
    for (size_t key = 0; key < keys.size(); ++key)
        keys[key] = latestKeys[key];
    return keys;
}

void SetForThisThread(const KeyTable& keys)
{
    keysOfThisThread = keys;
}

bool IsHeld(int key)
{
    constexpr uint8_t heldBit = 128;
    return StateOf(key) & heldBit;
}

}
