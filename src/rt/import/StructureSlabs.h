#pragma once

#include "rt/SlicePositions.h"

namespace osmara {

// Returns a slab for each contour plane of a structure, in ascending order. Neighbouring slabs meet halfway between
// their planes. But if the gap is wider than two slices and wider than usual, the structure is interrupted there, and
// the slabs are as thick as the usual gap. If there is no usual gap, they are as thick as the file states.
std::vector<Slab> FindSlabs(const std::vector<double>& planesMm, const SlicePositions& slices,
                            double statedThicknessMm);
}
