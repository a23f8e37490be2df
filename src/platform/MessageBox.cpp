#include "platform/MessageBox.h"

#include "platform/Process.h"

#include <SDL2/SDL.h>
#include <X11/Xlib.h>
#include <memory>

namespace osmara {

namespace {

// While this object exists, key presses go to the window under the pointer. Without a window manager, a message box
// never gets the keyboard focus, so the user could not answer it by a key.
class FocusUnderPointer {
public:
    // Gives the keyboard focus to the window under the pointer. The destructor restores the former focus.
    FocusUnderPointer()
    {
        if (!display || HasWindowManager())   // a window manager gives the message box the focus
            return;
        XGetInputFocus(display.get(), &formerFocus, &formerRevertTo);
        XSetInputFocus(display.get(), PointerRoot, RevertToPointerRoot, CurrentTime);
        // SDL opens the message box by another connection, whose requests must not overtake these.
        constexpr Bool discardEvents = False;
        XSync(display.get(), discardEvents);
    }
    ~FocusUnderPointer()
    {
        if (formerFocus != None)
            XSetInputFocus(display.get(), formerFocus, formerRevertTo, CurrentTime);
    }

private:
    bool HasWindowManager() const   // each one has to own this selection
    {
        return XGetSelectionOwner(display.get(), XInternAtom(display.get(), "WM_S0", False)) != None;
    }

    // Null if another program has the focus. Otherwise the destructor would have to return the focus to a window that
    // may be closed by then.
    const std::unique_ptr<Display, int (*)(Display*)> display{SDL_GetKeyboardFocus() ? XOpenDisplay(nullptr) : nullptr,
                                                              XCloseDisplay};
    Window formerFocus = None;   // None if the focus was not changed
    int formerRevertTo = RevertToNone;
};

}

// Replaces blanks by line breaks, because SDL makes a box as wide as its longest line, even if that is wider than the
// screen. After a word that is longer than a line, the text stays as it is.
static std::string WrapLines(std::string text)
{
    constexpr size_t longestLine = 80;   // characters
    for (size_t start = 0; text.size() - start > longestLine;) {
        size_t end = text.find('\n', start);
        const bool isTooLong = end == std::string::npos || end - start > longestLine;
        if (isTooLong)
            end = text.rfind(' ', start + longestLine);
        const bool hasBlank = end != std::string::npos && end >= start;
        if (!hasBlank)
            break;
        text[end] = '\n';
        start = end + 1;
    }
    return text;
}

// Returns the index of the pressed button, or nothing if the box was closed or can't be shown. The first button is also
// pressed by Enter.
static std::optional<int> ShowSdlMessageBox(const std::string& caption, const std::string& text,
                                            const std::vector<std::string>& buttons)
{
    std::vector<SDL_MessageBoxButtonData> buttonData;
    for (const std::string& button : buttons) {
        const int index = static_cast<int>(buttonData.size());
        const Uint32 flags = index == 0 ? SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT : 0;
        buttonData.push_back({flags, index, button.c_str()});
    }
    const std::string wrappedText = WrapLines(text);
    SDL_MessageBoxData box{};
    box.window = SDL_GL_GetCurrentWindow();
    box.title = caption.c_str();
    box.message = wrappedText.c_str();
    box.numbuttons = static_cast<int>(buttonData.size());
    box.buttons = buttonData.data();

    // The usual handler ends the main loop, which stands still while the box is open. So end the process directly.
    const TerminationHandler formerHandler = SetTerminationHandler([] { ExitImmediately(0); });
    const FocusUnderPointer focus;
    int pressedButton = -1;   // stays negative if the box is closed without a button
    const bool isShown = SDL_ShowMessageBox(&box, &pressedButton) == 0;
    SetTerminationHandler(formerHandler);
    return isShown && pressedButton >= 0 ? std::optional(pressedButton) : std::nullopt;
}

std::function<std::optional<int>(const std::string&, const std::string&, const std::vector<std::string>&)>
    ShowSystemMessageBox = ShowSdlMessageBox;

}
