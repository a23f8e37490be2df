#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <set>

namespace osmara {

struct PadState {
    uint16_t buttons = 0;   // the bits of Controller::ControllerButton
    uint8_t leftTrigger = 0, rightTrigger = 0;
    int16_t leftX = 0, leftY = 0, rightX = 0, rightY = 0;   // y grows upwards
};

// The game controllers of this machine, in four places. Each keeps its place from plugging in to unplugging; a fifth
// waits for a free one. Made and destroyed on the main thread, and before the window closes.
class GamePads {
public:
    GamePads();
    ~GamePads();
    GamePads(const GamePads&) = delete;
    GamePads& operator=(const GamePads&) = delete;

    // As they are now, whatever the main thread is busy with; any one thread. Between two pads a place is empty once.
    using States = std::array<std::optional<PadState>, 4>;
    States Read();

private:
    void* OpenAnother();

    const bool isSupported;
    std::array<void*, 4> pads{};
    std::set<int> seen;   // the devices that were opened, or could not be
};

}
