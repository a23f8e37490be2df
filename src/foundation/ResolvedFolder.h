#pragma once

#include "foundation/String.h"
#include "platform/Files.h"

#include <algorithm>

namespace osmara {

// A folder for many new files. NativePath lists a whole folder for every name that is not there yet; here the folder
// is looked for once, and the names below it, which the program made itself, are taken as they stand.
class ResolvedFolder {
public:
    explicit ResolvedFolder(const String& folder)
        : inner(folder.ends_with('\\') ? folder : folder + "\\"), real(NativePath(inner))
    {
    }

    // The name may go through folders ("1\2.dcm"); without one, the folder itself.
    String Inner(const String& name = "") const { return inner + name; }
    std::string Real(String name = "") const
    {
        std::replace(name.begin(), name.end(), '\\', '/');
        return real + name;
    }

private:
    String inner;   // both end with their separator
    std::string real;
};

}
