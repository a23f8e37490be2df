#include "gui/input/KeyboardState.h"

#include "foundation/Relaxed.h"

#include <optional>

namespace osmara::KeyboardState {

static constinit std::array<Relaxed<uint8_t>, 256> current{};
static thread_local std::optional<KeyTable> kept;

static uint8_t StateOf(int key)
{
    return kept ? (*kept)[key & 255] : uint8_t(current[key & 255]);
}

void Update(const KeyTable& keys)
{
    for (size_t key = 0; key < keys.size(); ++key)
        current[key] = keys[key];
}

KeyTable Current()
{
    KeyTable keys;
    for (size_t key = 0; key < keys.size(); ++key)
        keys[key] = current[key];
    return keys;
}

void SetForThisThread(const KeyTable& keys)
{
    kept = keys;
}

bool IsHeld(int key)
{
    return StateOf(key) & 128;
}

}
