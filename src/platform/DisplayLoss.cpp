#include "platform/DisplayLoss.h"

#include "platform/Process.h"

#include <string>

#include <X11/Xlib.h>
#include <unistd.h>

namespace osmara {

static void (*lossHandler)(const char*) = nullptr;
static pid_t program = 0;

[[noreturn]] static void Leave(const std::string& reason)
{
    if (getpid() == program)   // not in the forked copy that shows a system message box
        lossHandler(reason.c_str());
    LeaveAtOnce(1);
}

void OnDisplayLoss(void (*handler)(const char*))
{
    lossHandler = handler;
    program = getpid();
    XSetIOErrorHandler([](Display*) -> int { Leave("the connection has ended"); });
    XSetErrorHandler([](Display*, XErrorEvent* error) {
        if (error->error_code != BadImplementation)   // the only one that the library itself lets pass
            Leave("error " + std::to_string(error->error_code) + " in request " + std::to_string(error->request_code));
        return 0;
    });
}

}
