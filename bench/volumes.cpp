// Measures the steps that the voxels of a scan go through while it is loaded.

#include "bench/Bench.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gl/textures/GLTexture.h"
#include "volume/Histogram.h"
#include "volume/VolumeOctree.h"

#include <GL/glew.h>

#include <vector>

using namespace osmara;

constexpr glm::ivec3 Size(256, 256, 256);
constexpr int HistogramBins = 4096;

static std::vector<float> MakeVoxels()
{
    std::vector<float> voxels(size_t(Size.x) * Size.y * Size.z);
    for (size_t i = 0; i < voxels.size(); ++i) {
        const bool isAir = i % 256 < 160;   // most of each row
        voxels[i] = isAir ? 0 : i % 1000 / 1000.0f;
    }
    return voxels;
}

static double SecondsForHistogramOnCard(const std::vector<float>& voxels)
{
    GLTexture texture;
    texture.Upload3D(voxels.data(), Size.x, Size.y, Size.z, GL_FLOAT, GL_RED, GL_R32F, GL_LINEAR, GL_CLAMP_TO_BORDER);
    Histogram::Bins bins;
    return Seconds([&] { Histogram::Compute(texture.Texture(), bins, HistogramBins, 0); });
}

static double SecondsForHistogram(const std::vector<float>& voxels)
{
    constexpr int channels = 1;
    Histogram::Bins bins;
    return Seconds([&] { Histogram::Count(voxels.data(), Size, channels, bins, HistogramBins, 0); });
}

int main()
{
    StartOffscreenGL();
    const std::vector<float> voxels = MakeVoxels();

    float lowest = 1, highest = 0;
    const double plainPass = Seconds([&] {
        for (const float voxel : voxels) {
            lowest = std::min(lowest, voxel);
            highest = std::max(highest, voxel);
        }
    });
    const double octree = Seconds([&] { VolumeOctree(voxels.data(), Size); });
    Report("octree, against one plain pass for minimum and maximum", octree / plainPass, 2);

    const double onCard = SecondsForHistogramOnCard(voxels);
    Report("histogram of voxels, against that of their texture", SecondsForHistogram(voxels) / onCard, 1);
    return lowest > highest;   // never true; without this use, the compiler could leave out the plain pass
}
