#include "volume/filters/GLSLGradient.h"

#include "volume/BasicVolumeTexture.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>

namespace osmara {

// Returns the factors by which the 27 voxels around a voxel are multiplied to get its gradient: for each axis a
// difference along it, smoothed along the two others. x runs fastest.
static std::vector<glm::vec3> MakeSobelKernel()
{
    constexpr float difference[] = {-1, 0, 1}, smooth[] = {1, 2, 1};
    std::vector<glm::vec3> kernel;
    for (int z = 0; z < 3; ++z)
        for (int y = 0; y < 3; ++y)
            for (int x = 0; x < 3; ++x) {
                const float alongX = difference[x] * smooth[y] * smooth[z];
                const float alongY = smooth[x] * difference[y] * smooth[z];
                const float alongZ = smooth[x] * smooth[y] * difference[z];
                kernel.emplace_back(alongX, alongY, alongZ);
            }
    return kernel;
}

GLSLGradient GLSLGradient::CreateGradientPrograms()
{
    constexpr int centralDifferencesSource = 931, sobelSource = 932;
    return {MakeComputeProgram(LoadTextResource(centralDifferencesSource), "GLSLGradient::GradientCentralDifferences"),
            MakeComputeProgram(LoadTextResource(sobelSource), "GLSLGradient::GradientSobel")};
}

// Computes the gradient of each voxel in a grey volume, as a vector and its length. It points to the brighter side.
bool GLSLGradient::Gradient(const FilterVolume& input, const FilterVolume& output) const
{
    constexpr float sumOfSmoothing = 16;   // (1 + 2 + 1) x (1 + 2 + 1)
    const std::vector<glm::vec3> kernel = MakeSobelKernel();
    return RunFilterPass(sobel, {{input, GL_R32F}, {output, GL_RGBA32F}},
                         {{"Sobel", std::span(kernel)}, {"Scaling", 1 / sumOfSmoothing}});
}

FilterProgram GLSLGradient::CreateNonMaxSuppressionProgram()
{
    return MakeComputeProgram(LoadTextResource(934), "Non-Max Suppression");
}

bool GLSLGradient::NonMaxSuppression(const FilterProgram& program, const FilterVolume& input,
                                     const FilterVolume& output)
{
    return RunFilterPass(program, {{input, GL_RGBA32F}, {output, GL_R32F}});
}

FilterProgram GLSLGradient::CreateVectorFlowProgram()
{
    return MakeComputeProgram(LoadTextResource(933), "GLSLGradient::GradientVectorFlow");
}

// Computes the gradients of a grey volume, and spreads them into the flat regions; a greater `mu` spreads them further.
// `program` is the result of CreateVectorFlowProgram. In each iteration, it gets the original gradients and those that
// it has spread so far.
bool GLSLGradient::GradientVectorFlow(const FilterProgram& program, const FilterVolume& input,
                                      const FilterVolume& output, size_t iterations, float mu)
{
    if (iterations == 0 || !AreImagesValid({{input, GL_R32F}, {output, GL_RGBA32F}}))
        return false;
    const FilterVolume gradients = input->CreateScratch("Gradients", GL_RGBA32F);
    if (!CreateGradientPrograms().Gradient(input, gradients))
        return false;
    const FilterImages unchanging{{gradients, GL_RGBA32F}};
    return RepeatFilterPass(program, gradients, output, GL_RGBA32F, iterations, {{"mu", mu}}, unchanging);
}

}
