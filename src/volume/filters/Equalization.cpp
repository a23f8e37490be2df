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

bool Equalization(const FilterProgram& program, const FilterVolume& source, const FilterVolume& output)
{
    if (!ImagesFit({{source, GL_R32F}, {output, GL_R32F}}))
        return false;
    const Bins levels = RescaleCumulative(Cumulative(source->ReadTextureHistogram()));
    const int count = static_cast<int>(levels.size());
    GLTexture table;
    return table.Upload1D(levels.data(), count, GL_FLOAT, GL_RGBA, GL_RGBA32F, GL_CLAMP_TO_EDGE) &&
           RunFilterPass(program, {{table.Texture(), GL_RGBA32F}, {source, GL_R32F}, {output, GL_R32F}},
                         {{"HistogramSize", count - 1}});
}

}
