#include "platform/Clipboard.h"

#include "platform/Threads.h"
#include "platform/Window.h"
#include "platform/X11Window.h"

namespace osmara {
namespace {

// Returns the window of the program that has last copied something, or 0 without X11.
unsigned long ClipboardOwner()
{
    const X11Window ourWindow(SDL_GL_GetCurrentWindow());
    if (!ourWindow.display)
        return 0;
    return XGetSelectionOwner(ourWindow.display, XInternAtom(ourWindow.display, "CLIPBOARD", False));
}

unsigned long ownerAfterWriting = 0;   // used only on the main thread

void WriteOnMainThread(const std::string& text)
{
    SDL_SetClipboardText(text.c_str());
    ownerAfterWriting = ClipboardOwner();
}

}

std::string ReadClipboard()
{
    char* const text = SDL_GetClipboardText();
    const std::string result = text ? text : "";
    SDL_free(text);
    return result;
}

void WriteClipboard(std::string text)
{
    if (IsMainThread())
        WriteOnMainThread(text);
    else
        MainWindow::PostToMainThread([text = std::move(text)] { WriteOnMainThread(text); });
}

// Does nothing if another program has copied something since, even if that is the same text.
void ReplaceOnClipboard(const std::string& former, const std::string& text)
{
    if (ClipboardOwner() == ownerAfterWriting && ReadClipboard() == former)
        WriteOnMainThread(text);
}

}
