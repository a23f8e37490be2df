#pragma once

#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

#include <vector>

namespace osmara {

class GLTexture;

// How often each value from 0 to 1 occurs in a picture or volume. A bin holds one count for each channel.
namespace Histogram {

using Bins = std::vector<glm::vec4>;

enum Flags {   // applied in the order 8, 4, 1, 2
    ShareOfLargest = 1,
    ShareOfVoxels = 2,
    ShareOfSum = 4,
    WithoutFirst = 8,   // the first bin is mostly air
};

// Of a texture with 1, 2 or 4 channels; false for any other. Needs a current context. Voxels are counted in groups of
// 8 x 8 x 4, and those beyond the last whole group are left out; a volume smaller than a group is filled up with zeros.
bool Compute(unsigned texture, Bins& bins, int binCount, int flags);

// The same numbers from the voxels themselves, on any thread.
bool Count(const float* voxels, const glm::ivec3& size, int channels, Bins& bins, int binCount, int flags);

// For counts that were made elsewhere.
void ApplyFlags(Bins& bins, int channels, int flags, double voxelCount);

// In bits; the bins of each channel must add up to 1.
glm::vec4 Entropy(const Bins& bins);

// For a plot of that many pixels: no more bins than columns, each as high as the highest that it stands for.
Bins HighestOfColumns(const Bins& bins, size_t columns);

Bins Cumulative(const Bins& bins);                // rises to 1
Bins RescaleCumulative(const Bins& cumulative);   // so that the first value that occurs becomes 0

}

// Draws a histogram from (0, 0) to (1, 1), where its bins are no higher than 1.
struct HistogramPlot {
    const Histogram::Bins* bins;
    int channels;

    void DrawBars(GLTexture& colors) const;   // a bar takes the colour that the texture has at its place
    void DrawCurves() const;                  // in the current colour
};

}
