#include "foundation/Thread.h"

#include "platform/MiniDumper.h"

#include <openssl/crypto.h>
#include <thread>
#include <utility>

namespace osmara {

namespace {

// As a thread's first variable of its own it is the last to go. set_value_at_thread_exit would tell of the end from
// inside the standard library, where the thread sanitizer doesn't see that it orders anything.
struct ThreadEnd {
    std::promise<void> ended;
    ~ThreadEnd()
    {
        OPENSSL_thread_stop();   // by itself it would tidy up after this, when the program may be gone
        ended.set_value();
    }
};

}

std::future<void> StartThread(std::function<void()> function)
{
    std::promise<void> ended;
    std::future<void> end = ended.get_future();
    std::thread([function = std::move(function), ended = std::move(ended)]() mutable {
        thread_local ThreadEnd threadEnd{std::move(ended)};
        ReportStackOverflows();
        std::exchange(function, nullptr)();
    }).detach();
    return end;
}

}
