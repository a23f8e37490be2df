#include "volume/filters/CopyTexture.h"

#include "volume/BasicVolumeTexture.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>

namespace osmara {
namespace {

constexpr struct {
    int channels;
    unsigned format;
    const char *formatInProgram, *programName;
} Kinds[] = {
    {1, GL_R32F, "r32f", "Copy Texture (1-Component)"},
    {2, GL_RG32F, "rg32f", "Copy Texture (2-Component)"},
    {4, GL_RGBA32F, "rgba32f", "Copy Texture (4-Component)"},
};

}

CopyPrograms CreateCopyPrograms()
{
    constexpr int sourceResource = 930;
    const String source = LoadTextResource(sourceResource);
    CopyPrograms programs;
    for (size_t i = 0; i < programs.size(); ++i)
        programs[i] =
            MakeComputeProgram(source.ReplaceAll("Voxel_Format", Kinds[i].formatInProgram), Kinds[i].programName);
    return programs;
}

// Copies a volume's texture; returns false if its format isn't supported. A destination with another voxel grid first
// takes over that of the source.
bool CopyTexture(const CopyPrograms& programs, const FilterVolume& source, const FilterVolume& destination)
{
    if (!source || !destination)
        return false;
    for (size_t i = 0; i < programs.size(); ++i) {
        const unsigned format = Kinds[i].format;
        const bool isSupported = Kinds[i].channels == source->GetChannelCount() && AreImagesValid({{source, format}});
        if (!isSupported)
            continue;
        const bool haveSameGrid =
            source->dimensions == destination->dimensions && source->GetExtentMm() == destination->GetExtentMm();
        if (!haveSameGrid) {
            if (!destination->CopyGridFrom(*source))
                return false;
            destination->name = "Copy Grid";
        }
        return RunFilterPass(programs[i], {{source, format}, {destination, format}});
    }
    return false;
}

}
