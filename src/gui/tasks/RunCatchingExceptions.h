#pragma once

#include "foundation/String.h"

#include <functional>

namespace osmara {

// Runs a task that must not end its thread if it throws: the exception is logged as "Crashed: " and the name. Returns
// false in this case.
bool RunCatchingExceptions(const String& name, const std::function<void()>& task);

}
