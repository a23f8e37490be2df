#include "volume/filters/Thresholding.h"

#include "volume/TextureTools.h"

#include <GL/glew.h>

#include <algorithm>

namespace osmara::Thresholding {

FilterProgram CreateHysteresisProgram()
{
    return MakeComputeProgram(LoadTextResource(936), "Thresholding::Hysteresis");
}

bool Hysteresis(const FilterProgram& program, const FilterVolume& input, const FilterVolume& output, int iterations,
                float upper, float lower)
{
    return iterations != 0 && RepeatFilterPass(program, input, output, GL_R32F, std::max(iterations, 0),
                                               {{"UpperThreshold", upper}, {"LowerThreshold", lower}});
}

}
