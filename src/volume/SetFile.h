#pragma once

#include "foundation/String.h"

#include <array>
#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

namespace osmara {

// What a cached volume file (".set"; a template's slices are such a file too) tells beside the voxels.
struct SetFileHeader {
    String name;
    String hash;   // of the voxel bytes: SHA-1, upper-case hex
    glm::ivec3 dimensions{0};
    glm::dvec3 spacingMm{1};
    std::array<glm::dvec3, 3> carriedVectors{};
    // OpenGL's names for the form of a voxel: float, red, 32 bits.
    uint32_t pixelType = 0x1406;
    int32_t pixelFormat = 0x1903;
    uint32_t internalFormat = 0x822E;
    int32_t histogramBins = 256;
    double minimum = 0, maximum = 1;
};

// False, with an older file left as it was, when there are no voxels, too many (2 GB) or the disk refuses them.
bool WriteSetFile(const String& path, const SetFileHeader& header, const float* voxels, size_t count);

// False, with both arguments left as they were, for a file that is missing, damaged or holds fewer voxels than its
// dimensions tell.
bool ReadSetFile(const String& path, SetFileHeader& header, std::vector<float>& voxels);

}
