#pragma once

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

namespace osmara {

// The X11 display and number of the window. Include this only in .cpp files of this folder, because the header of X11
// defines names like None and Font.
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
