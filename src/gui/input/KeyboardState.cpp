#include "gui/input/KeyboardState.h"

#include "foundation/Relaxed.h"

namespace osmara::KeyboardState {

static constinit std::array<Relaxed<uint8_t>, 256> current{};

void Update(const KeyTable& keys)
{
    for (size_t key = 0; key < keys.size(); ++key)
        current[key] = keys[key];
}

bool IsHeld(int key)
{
    return current[key & 255] & 128;
}

bool IsToggled(int key)
{
    return current[key & 255] & 1;
}

}
