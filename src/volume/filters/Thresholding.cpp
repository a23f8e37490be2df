#include "volume/filters/Thresholding.h"

#include "volume/TextureTools.h"

#include <GL/glew.h>

#include <algorithm>

namespace osmara::Thresholding {

FilterProgram CreateHysteresisProgram()
{
    return MakeComputeProgram(LoadTextResource(936), "Thresholding::Hysteresis");
}

// Sets voxels above `upper` to 1, and those below `lower` to 0. In each iteration, the regions of 1 grow into
// neighbours whose values are in between. With a negative number of iterations, the output becomes a copy of the input.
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
