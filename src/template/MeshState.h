#pragma once

#include "foundation/Relaxed.h"

#include <atomic>

namespace osmara {

// What a search has to know of the structures' meshes, which all body areas share.
inline Relaxed<bool> HasAllStructures{false};   // false after a damaged file, although what was read of it is there
inline std::atomic<int> ImprintCount = 0;       // counts the changes of those meshes that questions go to

}
