#pragma once

#include "volume/BasicVolumeTexture.h"

namespace osmara {

// What the file "SliceThicknesses.xml" beside the templates' pictures tells of a body area.

void ApplySliceSize(BasicVolumeTexture& slices, int bodyArea);       // how large the template's slices are
void ApplyTextureSettings(BasicVolumeTexture& scan, int bodyArea);   // window and threshold of its reference scan

}
