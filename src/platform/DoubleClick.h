#pragma once

#include <cstdint>

union SDL_Event;

namespace osmara {

// Tells the second press of a double click from that of another click. It wants to see every event.
class DoubleClick {
public:
    bool IsSecondPress(const SDL_Event& event);

private:
    int x = 0, y = 0;
    uint32_t time = 0;          // of the last press, in milliseconds
    uint32_t displayTime = 0;   // of the press that comes next
    bool hasPress = false;
};

}
