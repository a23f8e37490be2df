#pragma once

#include "volume/filters/FilterPass.h"

namespace osmara::Histogram {

FilterProgram CreateEqualizationProgram();

// Spreads the values of a grey volume (GL_R32F) over 0..1, the frequent ones further apart, by a histogram with the
// source's number of bins. The output joins the scene only when it is finished: see FilterPass.h.
bool Equalization(const FilterProgram& program, const FilterVolume& source, const FilterVolume& output);

}
