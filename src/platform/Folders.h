#pragma once

#include "platform/Files.h"

#include <chrono>
#include <system_error>

namespace osmara {

// Like the one in Files.h, but gives what can be listed, and sets the error when that is not all.
std::vector<FolderEntry> ListFolder(const std::string& folder, std::error_code& error);

// True for the root, the current folder, the program's folder and whatever lies above them, which nobody may take away;
// and in doubt.
bool HoldsTheProgram(const std::string& folder);

// Deletes a folder with everything in it, by a process that goes on when this one has ended. Waits for it no longer
// than told; false when it could not begin.
bool DeleteInBackground(const std::string& folder, std::chrono::milliseconds patience);

}
