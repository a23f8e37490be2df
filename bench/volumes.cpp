// Measures the steps that the voxels of a scan go through while it is loaded.

#include "bench/Bench.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gl/textures/GLTexture.h"
#include "volume/Histogram.h"
#include "volume/VolumeOctree.h"

#include <GL/glew.h>

#include <vector>

using namespace osmara;

int main()
{
    StartOffscreenGL();
    const glm::ivec3 size(256, 256, 256);
    std::vector<float> voxels(size_t(size.x) * size.y * size.z);
    for (size_t i = 0; i < voxels.size(); ++i)
        voxels[i] = i % 256 < 160 ? 0 : i % 1000 / 1000.0f;   // mostly air

    float lowest = 1, highest = 0;
    const double plainPass = Seconds([&] {
        for (const float voxel : voxels) {
            lowest = std::min(lowest, voxel);
            highest = std::max(highest, voxel);
        }
    });
    Report("octree, against one plain pass for minimum and maximum",
           Seconds([&] { VolumeOctree(voxels.data(), size); }) / plainPass, 2);

    GLTexture texture;
    texture.Upload3D(voxels.data(), size.x, size.y, size.z, GL_FLOAT, GL_RED, GL_R32F, GL_LINEAR, GL_CLAMP_TO_BORDER);
    Histogram::Bins bins;
    const double onCard = Seconds([&] { Histogram::Compute(texture.Texture(), bins, 4096, 0); });
    Report("histogram of voxels, against that of their texture",
           Seconds([&] { Histogram::Count(voxels.data(), size, 1, bins, 4096, 0); }) / onCard, 1);
    return lowest > highest;
}
