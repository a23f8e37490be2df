#pragma once

#include "foundation/StopFlag.h"
#include "foundation/String.h"

#include <memory>

namespace osmara {

class DicomDirectory;

// Files every DICOM instance in a folder and all folders below it, whatever the files are called; hidden ones are left
// out. Ends early when `isCancelled` says so, which is asked for each file. Returns what the user
// must know: that images may be missing in the list, or that there are none.
String ImportFolder(const std::shared_ptr<DicomDirectory>& directory, const String& folder,
                    const StopFlag& isCancelled = NeverStop);

}
