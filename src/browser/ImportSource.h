#pragma once

#include "browser/ImportMode.h"

#include <functional>
#include <memory>

namespace osmara {

// What an import is made of, and may have to wait for: the rest of a study, or a file that is read again.
struct ImportSource {
    std::function<bool()> isReady;          // main thread
    std::function<bool()> waitUntilReady;   // on a thread of its own, and stopped with it; false when nothing comes
    const char* message;                    // for the user, while it waits
    std::shared_ptr<const void> of;         // what is wanted of the same comes in the order in which it was asked for
};

// Main thread, like the import, which gets the mode. At once when nothing is missing. What replaces the scene's images
// takes the place of an earlier one that still waits, and what is appended comes behind it, whatever it is of. Nothing
// is imported once the scene has been cleared by another.
void RunWhenReady(const ImportSource& source, ImportMode mode, std::function<void(const ImportMode&)> import);

}
