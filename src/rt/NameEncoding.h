#pragma once

#include "foundation/String.h"

namespace osmara {

// A structure's name is in the program's own letters, or in UTF-8 where it came with others. This is valid UTF-8 either
// way.
std::string NameAsUtf8(const String& name);

// For a DICOM file of that Specific Character Set: at most 64 bytes, with "?" for what the set lacks and "^" for "\".
std::string NameAsDicom(const String& name, const String& characterSet);

}
