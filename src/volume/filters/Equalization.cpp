#include "volume/filters/Equalization.h"

#include "volume/BasicVolumeTexture.h"
#include "volume/Histogram.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>

namespace osmara::Histogram {

FilterProgram CreateEqualizationProgram()
{
    return MakeComputeProgram(LoadTextResource(937), "Histogram::Equalization");
}

// Spreads the values of a grey volume over 0..1, so that frequent ones are further apart. `program`, the result of
// CreateEqualizationProgram, looks up each value in a table made from the histogram.
bool Equalization(const FilterProgram& program, const FilterVolume& source, const FilterVolume& output)
{
    if (!AreImagesValid({{source, GL_R32F}, {output, GL_R32F}}))
        return false;
    const Bins newValues = RescaleCumulative(Cumulative(source->ReadTextureHistogram()));
    const int count = static_cast<int>(newValues.size());
    GLTexture table;
    if (!table.Upload1D(newValues.data(), count, GL_FLOAT, GL_RGBA, GL_RGBA32F, GL_CLAMP_TO_EDGE))
        return false;
    const int lastIndex = count - 1;
    const FilterImages images{{table.Texture(), GL_RGBA32F}, {source, GL_R32F}, {output, GL_R32F}};
    return RunFilterPass(program, images, {{"HistogramSize", lastIndex}});
}

}
