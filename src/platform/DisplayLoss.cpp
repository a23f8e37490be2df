#include "platform/DisplayLoss.h"

#include "platform/Process.h"

#include <string>

#include <X11/Xlib.h>
#include <unistd.h>

namespace osmara {

static void (*lossHandler)(const char* reason) = nullptr;
static void (*refusalHandler)(const char* error) = nullptr;
static pid_t programProcess = 0;   // to distinguish it from its forked copies

// SDL shows message boxes in a forked copy of the program. The copy must not call the handlers: it lacks the program's
// other threads, so a lock that one of them held would never be released.
static bool IsForkedCopy()
{
    return getpid() != programProcess;
}

// Without its display, a forked copy ends, too, but without calling the handler.
[[noreturn]] static void ExitWithoutDisplay(const std::string& reason)
{
    if (!IsForkedCopy())
        lossHandler(reason.c_str());
    ExitImmediately(1);
}

// Whether the resource, such as a window, belongs to this program. The server gives each program a range of at least
// 2^18 numbers, and Xlib uses the first of ours for the default graphics context.
static bool IsOurResource(Display* display, XID resource)
{
    constexpr XID smallestRange = 1 << 18;
    const XID first = XGContextFromGC(DefaultGC(display, 0));
    return resource >= first && resource - first < smallestRange;
}

// Xlib calls this when the server refuses a request, and ignores the result. Most refusals are harmless and only
// reported, but without its window the program can't continue.
static int OnRefusedRequest(Display* display, XErrorEvent* error)
{
    const std::string description =
        "error " + std::to_string(error->error_code) + " in request " + std::to_string(error->request_code);
    const bool isWindowMissing = error->error_code == BadWindow || error->error_code == BadDrawable;
    if (isWindowMissing && IsOurResource(display, error->resourceid))
        ExitWithoutDisplay("the window is gone, " + description);
    if (!IsForkedCopy())
        refusalHandler(description.c_str());
    return 0;
}

// Without these handlers, Xlib would call exit at each error, while other threads are still running.
void SetDisplayLossHandlers(void (*lost)(const char*), void (*refused)(const char*))
{
    lossHandler = lost;
    refusalHandler = refused;
    programProcess = getpid();
    XSetIOErrorHandler([](Display*) -> int { ExitWithoutDisplay("the connection has ended"); });
    XSetErrorHandler(OnRefusedRequest);
}

}
