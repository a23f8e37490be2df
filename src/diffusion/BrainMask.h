#pragma once

#include "diffusion/DiffusionImages.h"
#include "diffusion/DiffusionProgress.h"

namespace osmara {

// Finds the brain in a volume of b = 0: what is bright enough and hangs together with its centre of gravity, without
// what is too thin. The toolkit's exceptions come through, such as for a volume of zeros.
class BrainMask {
public:
    static constexpr int Steps = 7;   // of making one and growing it once

    BrainMask(const FloatImage& b0, DiffusionProgress& progress);   // does all that no threshold changes

    // All 0 where the centre is darker than the threshold, or lies outside the volume.
    MaskImage::Pointer Grow(float lowerThreshold, DiffusionProgress& progress) const;

private:
    FloatImage::Pointer blurred;
    FloatImage::IndexType seed;
    float maximum;
};

}
