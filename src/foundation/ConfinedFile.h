#pragma once

#include "foundation/String.h"

#include <optional>

namespace osmara {

// Reads up to `mostBytes` of a regular file in the folder. The name may come from an untrusted source: this returns
// nothing if it leads out of the folder, even by a link.
std::optional<String> ReadFileInside(const String& folder, const String& name, size_t mostBytes);

}
