#pragma once

#include "volume/filters/FilterPass.h"

#include <array>

namespace osmara {

using CopyPrograms = std::array<FilterProgram, 3>;   // for one, two and four floats a voxel

CopyPrograms CreateCopyPrograms();

// A destination of another extent or other dimensions first takes over the source's grid and format, and is then called
// "Copy Grid". Otherwise as all filters: see FilterPass.h.
bool CopyTexture(const CopyPrograms& programs, const FilterVolume& source, const FilterVolume& destination);

}
