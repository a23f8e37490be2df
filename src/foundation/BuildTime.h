#pragma once

#include "foundation/String.h"

namespace osmara {

// When the program was built, for the "Version: " lines: "Aug 21 2018 19:22:43". The executable hands it down at start,
// as only a file that is compiled anew with every build knows it.
const String& BuildTime();
void SetBuildTime(const String& text);

}
