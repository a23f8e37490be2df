#pragma once

#include "rt/import/PlanPlaces.h"

namespace osmara {

// Each structure becomes an element of the tools of the scan that it lies on, side by side. One whose name is taken
// there gets its ROI number appended. Any thread.
void BuildStructureObjects(const RegionPlaces& places, RTStructureMap structures);

// The element of the structure's name gets its colour and a slab for each plane of contours, in the scan's box.
void BuildStructureObject(const RegionPlace& place, const RTStructure& structure);

}
