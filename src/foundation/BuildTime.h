#pragma once

#include "foundation/String.h"

namespace osmara {

// When the program was built, such as "Aug 21 2018 19:22:43". Empty until the program sets it at its start.
const String& BuildTime();
void SetBuildTime(const String& text);

}
