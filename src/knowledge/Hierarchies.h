#pragma once

#include "foundation/String.h"

namespace osmara {

class HierarchyItem;

// The root of the anatomical hierarchy, with everything linked and sorted below it; null until it is loaded. It stays
// for the life of the process.
HierarchyItem* HierarchyRoot();

// Called on a worker thread at start-up, or on the main thread if the root is needed earlier. Does nothing if the root
// exists.
void LoadHierarchies();
String GetHierarchiesPath();

}
