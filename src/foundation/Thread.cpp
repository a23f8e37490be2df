#include "foundation/Thread.h"

#include "platform/MiniDumper.h"

#include <thread>
#include <utility>

namespace osmara {

std::future<void> StartThread(std::function<void()> function)
{
    std::promise<void> ended;
    std::future<void> end = ended.get_future();
    std::thread([function = std::move(function), ended = std::move(ended)]() mutable {
        ReportStackOverflows();
        ended.set_value_at_thread_exit();
        std::exchange(function, nullptr)();
    }).detach();
    return end;
}

}
