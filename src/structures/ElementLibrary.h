#pragma once

#include "structures/ElementManager.h"

namespace osmara {

// Reads the library of all structures (names, colours, no meshes) and gives it to the ElementManager. A file that is
// damaged changes nothing, since half a library could give wrong names; the log tells why.
bool ReadElementLibrary(const String& path);

namespace ElementManager {
void PublishLibrary(ElementMap elements, NameMap names);   // in place of an earlier one
}

}
