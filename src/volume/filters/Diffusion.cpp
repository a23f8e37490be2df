#include "volume/filters/Diffusion.h"

#include "foundation/Log.h"
#include "volume/BasicVolumeTexture.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>

#include <algorithm>

namespace osmara::Diffusion {

bool Diffuse(const FilterVolume& input, const FilterVolume& output, int function, int iterations, float lambda,
             float kappa)
{
    if (!input || iterations == 0)
        return false;
    if (function < Isotropic || function > HuberMinMax) {
        Log(String("Diffusion: there is no function ") + function);
        return false;
    }
    const String source = LoadTextResource(935).ReplaceAll("Diffusion_Function", FunctionNames[function - Isotropic]);
    const glm::vec3 spacing(input->spacingMm);
    const glm::vec3 weights = std::max({spacing.x, spacing.y, spacing.z}) / spacing;   // nearer neighbours count more
    return RepeatFilterPass(MakeComputeProgram(source, "Diffusion"), input, output, GL_R32F, std::max(iterations, 0),
                            {{"VoxelWeights", weights}, {"Lambda", lambda}, {"Kappa", kappa}});
}

}
