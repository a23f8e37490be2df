#pragma once

#include "foundation/String.h"

#include <optional>
#include <string>

namespace osmara {

// Writes a file whole or not at all: write to TemporaryPath, close, and Commit puts it in the place of the old file.
// What was not committed is removed.
class FileReplacement {
public:
    explicit FileReplacement(const String& path);   // an inner path; its folder must exist
    ~FileReplacement();
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    // A real path with the same extension, since image libraries choose the format by it.
    const std::string& TemporaryPath() const { return temporary; }
    bool Commit();   // false when the file could not be written to the disk or renamed

private:
    std::string target, temporary;
    bool committed = false;
};

// Writes all bytes as the new contents of a file.
bool ReplaceFile(const String& path, std::string_view contents);

// For what the program cannot read, but somebody may want back: makes room for a new file, and returns the name under
// which the old one stays beside it. Empty when there was none, and nothing when it must stay where it is.
std::optional<String> MoveAside(const String& path);

// For a settings file in which there is nothing to use: what somebody may have typed moves aside, and the log tells
// where. False when the file must stay as it is: it cannot be read, or is whole and somebody else's. The defaults count
// all the same.
bool MakeRoomForDefaults(const String& path, bool isOthers = false);

}
