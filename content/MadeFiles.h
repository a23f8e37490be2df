#pragma once

#include "foundation/String.h"
#include "platform/FolderLock.h"

#include <functional>
#include <map>

namespace osmara::content {

// The list of what this program wrote below a folder, with checksums. It tells sample files, which a newer edition
// makes anew, from those that somebody delivered or edited, which are never touched.
class MadeFiles {
public:
    // Waits until it has the folder alone. Deletes what another edition made and nobody has changed since.
    MadeFiles(String folder, String edition);

    // Calls `write` unless the file is there. The path lies below the folder. False when writing failed.
    bool Make(const String& path, const std::function<bool(const String& path)>& write);

private:
    bool Save() const;

    const String folder, edition;
    const FolderLock alone;               // two lists would each lack what the other has made
    std::map<String, String> checksums;   // by the path from the folder on
};

}
