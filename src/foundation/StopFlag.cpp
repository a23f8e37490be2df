#include "foundation/StopFlag.h"

#include <utility>

namespace osmara {

static thread_local const StopScope* innermost = nullptr;

StopScope::StopScope(StopFlag flag) : isStopped(std::move(flag)), outer(std::exchange(innermost, this)) {}

StopScope::~StopScope()
{
    innermost = outer;
}

StopFlag StopFlagOfThread()
{
    return [first = innermost] {
        for (const StopScope* scope = first; scope; scope = scope->outer)
            if (scope->isStopped())
                return true;
        return false;
    };
}

bool IsStopped()
{
    return StopFlagOfThread()();
}

}
