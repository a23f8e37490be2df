#pragma once

#include "foundation/String.h"

#include <functional>

namespace osmara {

// Runs a task that must not end its thread if it throws: the exception is logged as "Crashed: " and the name.
void RunCatchingExceptions(const String& name, const std::function<void()>& task);

}
