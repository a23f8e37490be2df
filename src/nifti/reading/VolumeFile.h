#pragma once

#include "foundation/StopFlag.h"
#include "foundation/String.h"

#include <itkImage.h>

namespace osmara {

using FloatImage = itk::Image<float, 3>;

struct VolumeReading {
    // The file's first volume, in the patient's millimetres, with its axes in the order nearest to left, back, up. They
    // need not be at right angles. Null when the file is refused.
    FloatImage::Pointer image;
    float lowest = 0, highest = 0;
    // For the log: why it is refused, or what is doubtful about it. Empty for what does not claim to be a volume.
    String remark;
};

// Reads NIfTI-1, Analyze and MetaImage files, told by their first bytes. Any thread; nothing is thrown, logged or
// printed.
VolumeReading ReadVolumeFile(const String& path, const StopFlag& isStopped = NeverStop);
}
