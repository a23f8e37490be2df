#pragma once

#include "platform/Files.h"

#include <system_error>

namespace osmara {

// Like the one in Files.h, but gives what can be listed, and sets the error when that is not all.
std::vector<FolderEntry> ListFolder(const std::string& folder, std::error_code& error);

// True for the root, the current folder, the program's folder and whatever lies above them, which nobody may take away;
// and in doubt.
bool HoldsTheProgram(const std::string& folder);

}
