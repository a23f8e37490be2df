#pragma once

#include "foundation/String.h"

#include <optional>

namespace osmara {

// Reads a file whose name comes from outside, or whose folder others can change. Returns nothing unless it is a regular
// file that is inside the folder after all links were followed; no other file is opened. Of a longer file, only the
// first `mostBytes` are returned.
std::optional<String> ReadFileInside(const String& folder, const String& name, size_t mostBytes);

}
