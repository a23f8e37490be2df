#pragma once

#include "rt/import/RegionScans.h"

namespace osmara {

// Creates an element for each structure, in the `elementGroup` of the scan to which it belongs. Works on several in
// parallel. If the group has another element of that name, the structure's ROI number is appended. Any thread may call
// this.
void BuildStructureObjects(const RegionScans& scansOfRegions, RTStructureMap structures);

}
