#include "platform/DoubleClick.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

#include <cstdlib>
#include <utility>

namespace osmara {

// SDL's own time is that at which it was asked for events: with slow frames, long after the hand's. X tells when the
// button went down, in an event just before SDL's.
bool DoubleClick::IsSecondPress(const SDL_Event& event)
{
    constexpr uint32_t patience = 500;
    constexpr int tremblePixels = 8;
    if (event.type == SDL_SYSWMEVENT) {
        const SDL_SysWMmsg& told = *event.syswm.msg;
        if (told.subsystem == SDL_SYSWM_X11 && told.msg.x11.event.type == ButtonPress)
            displayTime = static_cast<uint32_t>(told.msg.x11.event.xbutton.time);
        return false;
    }
    if (event.type != SDL_MOUSEBUTTONDOWN)
        return false;

    const uint32_t told = std::exchange(displayTime, 0), now = told ? told : event.button.timestamp;
    const bool isLeft = event.button.button == SDL_BUTTON_LEFT;
    const bool isSecond = isLeft && hasPress && now - time < patience &&
                          std::abs(event.button.x - x) <= tremblePixels &&
                          std::abs(event.button.y - y) <= tremblePixels;
    hasPress = isLeft && !isSecond;   // the third press begins anew
    x = event.button.x;
    y = event.button.y;
    time = now;
    return isSecond;
}

}
