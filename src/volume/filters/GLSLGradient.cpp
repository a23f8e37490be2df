#include "volume/filters/GLSLGradient.h"

#include "volume/BasicVolumeTexture.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>

namespace osmara {

// A difference along each axis, smoothed along the two others; x runs fastest.
static std::vector<glm::vec3> SobelKernel()
{
    constexpr float difference[] = {-1, 0, 1}, smooth[] = {1, 2, 1};
    std::vector<glm::vec3> kernel;
    for (int k = 0; k < 3; ++k)
        for (int j = 0; j < 3; ++j)
            for (int i = 0; i < 3; ++i)
                kernel.emplace_back(difference[i] * smooth[j] * smooth[k], smooth[i] * difference[j] * smooth[k],
                                    smooth[i] * smooth[j] * difference[k]);
    return kernel;
}

GLSLGradient GLSLGradient::CreateGradientPrograms()
{
    return {MakeComputeProgram(LoadTextResource(931), "GLSLGradient::GradientCentralDifferences"),
            MakeComputeProgram(LoadTextResource(932), "GLSLGradient::GradientSobel")};
}

bool GLSLGradient::Gradient(const FilterVolume& input, const FilterVolume& output) const
{
    const std::vector<glm::vec3> kernel = SobelKernel();
    return RunFilterPass(sobel, {{input, GL_R32F}, {output, GL_RGBA32F}},
                         {{"Sobel", std::span(kernel)}, {"Scaling", 1.0f / 16}});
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

bool GLSLGradient::GradientVectorFlow(const FilterProgram& program, const FilterVolume& input,
                                      const FilterVolume& output, size_t iterations, float mu)
{
    if (iterations == 0 || !ImagesFit({{input, GL_R32F}, {output, GL_RGBA32F}}))
        return false;
    const FilterVolume gradients = input->CreateScratch("Gradients", GL_RGBA32F);
    return CreateGradientPrograms().Gradient(input, gradients) &&
           RepeatFilterPass(program, gradients, output, GL_RGBA32F, iterations, {{"mu", mu}},
                            {{gradients, GL_RGBA32F}});
}

}
