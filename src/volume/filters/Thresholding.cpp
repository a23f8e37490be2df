#include "volume/filters/Thresholding.h"

#include "volume/TextureTools.h"

#include <GL/glew.h>

#include <algorithm>

namespace osmara::Thresholding {

FilterProgram CreateHysteresisProgram()
{
    return MakeComputeProgram(LoadTextResource(936), "Thresholding::Hysteresis");
}

// Sets voxels above `upper` to 1, and those below `lower` to 0. In each iteration, the regions of 1 grow by one voxel
// into neighbours whose values are in between. Returns false for 0 iterations, but with a negative number, the output
// becomes a copy of the input. `program` is the result of CreateHysteresisProgram.
bool Hysteresis(const FilterProgram& program, const FilterVolume& input, const FilterVolume& output, int iterations,
                float upper, float lower)
{
    if (iterations == 0)
        return false;
    const size_t passes = std::max(iterations, 0);
    return RepeatFilterPass(program, input, output, GL_R32F, passes,
                            {{"UpperThreshold", upper}, {"LowerThreshold", lower}});
}

}
