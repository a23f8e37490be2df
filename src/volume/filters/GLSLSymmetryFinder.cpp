#include "volume/filters/GLSLSymmetryFinder.h"

#include "volume/TextureTools.h"

#include <GL/glew.h>
#include <glm/geometric.hpp>

namespace osmara {

GLSLSymmetryFinder::GLSLSymmetryFinder() : program(MakeComputeProgram(LoadTextResource(938), "Symmetry Calc")) {}

// Returns a distance (mm) from the volume's centre at which a camera is outside the volume, whatever its direction.
// This must be more than half of the diagonal.
static float FindCameraDistance(const glm::ivec3& dimensions, const glm::vec3& spacingMm)
{
    const float atLeastDiagonal = glm::length(glm::vec3(dimensions)) * glm::length(spacingMm);
    return static_cast<float>(atLeastDiagonal / 1.5);
}

// Draws a picture of the volume from one direction, in which each pixel describes the tissue along its ray: how
// unevenly it is distributed (red), how deep it is (green) and how bright (blue). The form "Symmetry Finder" compares
// such pictures. `volume` and `image` are OpenGL textures. `angles` are spherical angles in radians: around the z-axis,
// and away from it.
bool GLSLSymmetryFinder::Calculate(unsigned volume, unsigned image, glm::vec2 angles, const glm::vec3& spacingMm) const
{
    const FilterImages images{{volume, GL_R32F}, {image, GL_RGBA32F}};
    if (!AreImagesValid(images))
        return false;
    const glm::ivec3 dimensions = GetTextureDimensions(volume);
    return RunFilterPass(program, images,
                         {{"Resolution", glm::ivec2(GetTextureDimensions(image))},
                          {"Dimensions", dimensions},
                          {"Spacing", spacingMm},
                          {"ThetaPi", angles},
                          {"CameraDistance", FindCameraDistance(dimensions, spacingMm)}});
}

}
