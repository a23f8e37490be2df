#include "platform/Clipboard.h"

#include "platform/Threads.h"
#include "platform/Window.h"

#include <SDL2/SDL.h>

namespace osmara {

std::string ReadClipboard()
{
    char* const text = SDL_GetClipboardText();
    const std::string result = text ? text : "";
    SDL_free(text);
    return result;
}

void WriteClipboard(std::string text)
{
    if (ThreadNumber() == 1)
        SDL_SetClipboardText(text.c_str());
    else
        MainWindow::Later([text = std::move(text)] { SDL_SetClipboardText(text.c_str()); });
}

}
