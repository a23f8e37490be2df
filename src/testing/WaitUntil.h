#pragma once

#include <chrono>
#include <functional>
#include <thread>

namespace osmara {

// Waits for what other threads bring about, and does `meanwhile` between two looks. False when it has not come after so
// long that even a busy machine is no excuse.
inline bool WaitUntil(
    const std::function<bool()>& isReached, const std::function<void()>& meanwhile = [] {})
{
    using namespace std::chrono;
    for (const auto end = steady_clock::now() + 60s; !isReached(); meanwhile()) {
        if (steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(2ms);
    }
    return true;
}

}
