#include "platform/DisplayLoss.h"

#include "platform/Process.h"

#include <string>

#include <X11/Xlib.h>
#include <unistd.h>

namespace osmara {

static void (*lossHandler)(const char*) = nullptr;
static void (*refusalHandler)(const char*) = nullptr;
static pid_t program = 0;

[[noreturn]] static void ExitWithoutDisplay(const std::string& reason)
{
    if (getpid() == program)   // SDL shows message boxes in a forked copy of the program, which must not report this
        lossHandler(reason.c_str());
    ExitImmediately(1);
}

// Whether the resource belongs to this program. The server gives each program a range of at least 2^18 numbers, and
// Xlib uses the first of ours for the default graphics context.
static bool IsOurs(Display* display, XID resource)
{
    const XID first = XGContextFromGC(DefaultGC(display, 0));
    return resource >= first && resource - first < 1 << 18;
}

static int OnRefusal(Display* display, XErrorEvent* error)
{
    const std::string what =
        "error " + std::to_string(error->error_code) + " in request " + std::to_string(error->request_code);
    if ((error->error_code == BadWindow || error->error_code == BadDrawable) && IsOurs(display, error->resourceid))
        ExitWithoutDisplay("the window is gone, " + what);
    if (getpid() == program)
        refusalHandler(what.c_str());
    return 0;
}

void SetDisplayLossHandlers(void (*lost)(const char*), void (*refused)(const char*))
{
    lossHandler = lost;
    refusalHandler = refused;
    program = getpid();
    XSetIOErrorHandler([](Display*) -> int { ExitWithoutDisplay("the connection has ended"); });
    XSetErrorHandler(OnRefusal);
}

}
