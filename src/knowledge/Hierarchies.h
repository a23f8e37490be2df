#pragma once

#include "foundation/String.h"

namespace osmara {

class HierarchyItem;

// The root of the anatomical hierarchy, with everything linked and sorted below it; null until it is loaded. It stays
// for the life of the process.
HierarchyItem* HierarchyRoot();

// At start-up on the regular worker; on the main thread when the root is needed earlier. Does nothing when it exists.
void LoadHierarchies();
String GetHierarchiesPath();

}
