#include "platform/Process.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <mutex>
#include <utility>
#include <vector>

#include <pthread.h>
#include <pwd.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace osmara {

void IgnoreBrokenPipes()
{
    signal(SIGPIPE, SIG_IGN);
}

static std::atomic<TerminationHandler> terminationHandler = nullptr;

TerminationHandler OnTermination(TerminationHandler handler)
{
    const TerminationHandler former = terminationHandler.exchange(handler);
    for (const int number : {SIGTERM, SIGINT, SIGHUP}) {
        if (handler)
            signal(number, [](int) { terminationHandler.load()(); });
        else
            signal(number, SIG_DFL);
    }
    return former;
}

bool IsDebuggerPresent()
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("TracerPid:"))
            return std::atoi(line.c_str() + strlen("TracerPid:")) != 0;
    return false;
}

void OpenConsole()
{
    for (FILE* stream : {stdin, stdout, stderr})
        std::setvbuf(stream, nullptr, _IONBF, 0);
}

std::string UserName()
{
    const passwd* user = getpwuid(getuid());
    return user ? user->pw_name : "";
}

static std::string DisplayName()
{
    for (const char* variable : {"DISPLAY", "WAYLAND_DISPLAY"})
        if (const char* value = std::getenv(variable)) {
            const std::string display = value;
            const size_t screen = display.find('.', display.find(':'));   // ":0.0" and ":0" are one display
            return display.substr(0, screen);
        }
    return {};
}

// A system message box is a forked copy of the program: it must neither hold the program's place nor outlive it.
static void KeepFromChildren(int handle)
{
    static int held;
    held = handle;
    pthread_atfork(nullptr, nullptr, [] {
        close(std::exchange(held, -1));
        prctl(PR_SET_PDEATHSIG, SIGKILL);
    });
}

bool BecomeOnlyInstance(const std::string& name)
{
    // An abstract address is no file: it goes with the process.
    const std::string address = name + '/' + std::to_string(getuid()) + '/' + DisplayName();
    sockaddr_un socketAddress{};
    socketAddress.sun_family = AF_UNIX;
    const size_t length = address.copy(socketAddress.sun_path + 1, sizeof socketAddress.sun_path - 1);
    const int handle = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + length);
    if (handle < 0 || bind(handle, reinterpret_cast<sockaddr*>(&socketAddress), size) == 0) {
        KeepFromChildren(handle);
        return true;
    }
    const bool taken = errno == EADDRINUSE;
    close(handle);
    return !taken;
}

bool OpenAddress(const std::string& address)
{
    static std::mutex lock;   // guards openers
    static std::vector<pid_t> openers;
    std::lock_guard guard(lock);
    std::erase_if(openers, [](pid_t opener) { return waitpid(opener, nullptr, WNOHANG) != 0; });

    const char* const arguments[] = {"xdg-open", address.c_str(), nullptr};
    pid_t opener = 0;
    if (posix_spawnp(&opener, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ) != 0)
        return false;
    openers.push_back(opener);
    return true;
}

void EndWithin(unsigned seconds)
{
    static constinit std::atomic_flag isSet;
    if (isSet.test_and_set())
        return;
    signal(SIGALRM, SIG_DFL);   // whoever started the program may have had it ignored
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    seconds *= 10;   // its report at the end takes time
#endif
    alarm(seconds);
}

void LeaveAtOnce(int code)
{
    _exit(code);
}

}
