#pragma once

#include "dicom/StructureSet.h"

namespace osmara {

class BasicVolumeTexture;

// Each structure becomes an element of the volume's tools, side by side. One whose name is taken gets its ROI number
// appended. Any thread.
void BuildStructureObjects(const std::weak_ptr<BasicVolumeTexture>& volume, RTStructureMap structures);

// The element of the structure's name gets its colour and a slab for each plane of contours, in the volume's box.
void BuildStructureObject(const std::weak_ptr<BasicVolumeTexture>& volume, const RTStructure& structure);

}
