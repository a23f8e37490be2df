#pragma once

#include "volume/filters/FilterPass.h"

namespace osmara::Thresholding {

FilterProgram CreateHysteresisProgram();

// Of a grey volume (GL_R32F), what is above `upper` becomes 1 and what is below `lower` 0. With each iteration the ones
// grow by a voxel into what lies between; what they don't reach stays as it is. False for 0 iterations. The output
// joins the scene only when it is finished: see FilterPass.h.
bool Hysteresis(const FilterProgram& program, const FilterVolume& input, const FilterVolume& output, int iterations,
                float upper, float lower);

}
