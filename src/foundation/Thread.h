#pragma once

#include <functional>
#include <future>

namespace osmara {

// Runs the function on a new thread, whose end can be waited for, also with a time limit. Unlike a std::thread the
// result may be dropped: the thread then goes on by itself.
std::future<void> StartThread(std::function<void()> function);

}
