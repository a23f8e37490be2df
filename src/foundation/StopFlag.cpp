#include "foundation/StopFlag.h"

#include <utility>

namespace osmara {

static thread_local const StopScope* innermostScope = nullptr;

StopScope::StopScope(StopFlag flag) : isStopped(std::move(flag)), outer(std::exchange(innermostScope, this)) {}

StopScope::~StopScope()
{
    innermostScope = outer;
}

// Returns a flag that any thread may ask: it is true as soon as the flag of one of this thread's scopes is. It points
// to these scopes, so only ask it while they exist.
StopFlag StopFlagOfThread()
{
    return [innermost = innermostScope] {
        for (const StopScope* scope = innermost; scope; scope = scope->outer)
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
