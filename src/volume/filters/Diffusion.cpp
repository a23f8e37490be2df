#include "volume/filters/Diffusion.h"

#include "foundation/Log.h"
#include "volume/BasicVolumeTexture.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>

#include <algorithm>

namespace osmara::Diffusion {

// The program's source contains all functions, and "Diffusion_Function" wherever the chosen one is called.
static FilterProgram MakeDiffusionProgram(Function function)
{
    constexpr int sourceResource = 935;
    const char* const functionName = FunctionNames[function - Isotropic];   // Isotropic is the first one
    const String source = LoadTextResource(sourceResource).ReplaceAll("Diffusion_Function", functionName);
    return MakeComputeProgram(source, "Diffusion");
}

// Smooths a grey volume, but not across its edges. `function` is a Diffusion::Function, `lambda` the step size, and
// `kappa` the difference of two voxels from which on there is an edge. Returns false for 0 iterations, but with a
// negative number, the output becomes a copy of the input.
bool Diffuse(const FilterVolume& input, const FilterVolume& output, int function, int iterations, float lambda,
             float kappa)
{
    if (!input || iterations == 0)
        return false;
    if (function < Isotropic || function > HuberMinMax) {
        Log(String("Diffusion: there is no function ") + function);
        return false;
    }
    const glm::vec3 spacing(input->spacingMm);
    const float largestSpacing = std::max({spacing.x, spacing.y, spacing.z});
    const glm::vec3 neighbourWeights = largestSpacing / spacing;   // nearer neighbours count more
    const size_t passes = std::max(iterations, 0);
    return RepeatFilterPass(MakeDiffusionProgram(Function(function)), input, output, GL_R32F, passes,
                            {{"VoxelWeights", neighbourWeights}, {"Lambda", lambda}, {"Kappa", kappa}});
}

}
