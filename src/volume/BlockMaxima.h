#pragma once

#include "gl/textures/GLTexture.h"

#include <glm/vec3.hpp>

#include <vector>

namespace osmara {

// For each block of 8 x 8 x 8 voxels the greatest value that a sample in it can have, so that rays can leap over those
// that show nothing. It depends on neither table nor threshold.
class BlockMaxima {
public:
    BlockMaxima();   // of a volume whose voxels nobody knows: one block that may hold anything
    BlockMaxima(const float* voxels, const glm::ivec3& size, int channels);   // of the first channel

    unsigned Texture();   // uploaded at the first call

private:
    glm::ivec3 blocks;
    std::vector<float> maxima;   // x fastest
    GLTexture texture;
};

}
