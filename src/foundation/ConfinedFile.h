#pragma once

#include "foundation/String.h"

#include <optional>

namespace osmara {

// Reads a file whose name, or whose folder's content, others decide. Nothing unless it is a regular file that lies
// inside the folder when all links have been followed; no other file is opened. Of a longer file the beginning is
// given.
std::optional<String> ReadFileInside(const String& folder, const String& name, size_t mostBytes);

}
