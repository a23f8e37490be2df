#include "volume/filters/GLSLSymmetryFinder.h"

#include "volume/TextureTools.h"

#include <GL/glew.h>
#include <glm/geometric.hpp>

namespace osmara {

GLSLSymmetryFinder::GLSLSymmetryFinder() : program(MakeComputeProgram(LoadTextResource(938), "Symmetry Calc")) {}

// Views the volume from the direction of two spherical angles, and draws where its tissue is into the image. `spacing`
// points to three numbers in millimetres.
bool GLSLSymmetryFinder::Calculate(unsigned volume, unsigned image, glm::vec2 thetaPi, const float* spacing) const
{
    const FilterImages images{{volume, GL_R32F}, {image, GL_RGBA32F}};
    if (!AreImagesValid(images))
        return false;
    const glm::ivec3 dimensions = GetTextureDimensions(volume);
    const glm::vec3 spacingMm(spacing[0], spacing[1], spacing[2]);
    const auto cameraDistanceMm = static_cast<float>(glm::length(glm::vec3(dimensions)) * glm::length(spacingMm) / 1.5);
    return RunFilterPass(program, images,
                         {{"Resolution", glm::ivec2(GetTextureDimensions(image))},
                          {"Dimensions", dimensions},
                          {"Spacing", spacingMm},
                          {"ThetaPi", thetaPi},
                          {"CameraDistance", cameraDistanceMm}});
}

}
