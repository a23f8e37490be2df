#pragma once

#include "volume/filters/FilterPass.h"

namespace osmara::Thresholding {

FilterProgram CreateHysteresisProgram();

// Voxels of a grey volume (GL_R32F) above `upper` become 1, and those below `lower` become 0. In each iteration, the
// regions of 1 grow by one voxel into neighbours whose values are between these limits. All other voxels keep their
// values. Returns false for 0 iterations.
bool Hysteresis(const FilterProgram& program, const FilterVolume& input, const FilterVolume& output, int iterations,
                float upper, float lower);

}
