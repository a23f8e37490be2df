#pragma once

#include <functional>

namespace osmara {

// What long work asks now and then, on any of its threads: true ends it.
using StopFlag = std::function<bool()>;

inline bool NeverStop()
{
    return false;
}

}
