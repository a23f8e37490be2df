#pragma once

#include <functional>

namespace osmara {

// What long work asks now and then, on any of its threads: true ends it.
using StopFlag = std::function<bool()>;

inline bool NeverStop()
{
    return false;
}

// As long as it lives, what its thread does is for nothing once the flag is true. Long work that nobody hands a flag
// asks IsStopped. Each task of a worker is stopped by the end of the program; RunParallel takes the flags along.
class StopScope {
public:
    explicit StopScope(StopFlag flag);
    ~StopScope();
    StopScope(const StopScope&) = delete;
    StopScope& operator=(const StopScope&) = delete;

private:
    friend StopFlag StopFlagOfThread();

    const StopFlag isOver;
    const StopScope* const outer;
};

StopFlag StopFlagOfThread();   // of all its scopes; valid while they live
bool IsStopped();

}
