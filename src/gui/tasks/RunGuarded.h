#pragma once

#include "foundation/String.h"

#include <functional>

namespace osmara {

// Runs a task that must not take its thread down with it: an exception ends in the log, as "Crashed: " and the name.
void RunGuarded(const String& name, const std::function<void()>& task);

}
