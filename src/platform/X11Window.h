#pragma once

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

#include <cstring>

namespace osmara {

// Include this file only in .cpp files of this folder, because the header of X11 defines names like None and Font.

// Whether SDL shows windows through X11. False before SDL's video part has started.
inline bool UsesX11()
{
    const char* const driver = SDL_GetCurrentVideoDriver();
    return driver && std::strcmp(driver, "x11") == 0;
}

// The X11 display and number of the window.
struct X11Window {
    explicit X11Window(SDL_Window* window)
    {
        SDL_SysWMinfo system;
        SDL_VERSION(&system.version);
        if (SDL_GetWindowWMInfo(window, &system) && system.subsystem == SDL_SYSWM_X11) {
            display = system.info.x11.display;
            number = system.info.x11.window;
        }
    }

    Display* display = nullptr;   // null without X11
    ::Window number = 0;
};

}
