#include "volume/filters/CopyTexture.h"

#include "volume/BasicVolumeTexture.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>

#include <optional>
#include <tuple>

namespace osmara {
namespace {

// The formats that can be copied. CopyPrograms contains a program for each, in this order.
constexpr struct {
    int channels;
    unsigned format;
    const char *formatInProgram, *programName;
} SupportedFormats[] = {
    {1, GL_R32F, "r32f", "Copy Texture (1-Component)"},
    {2, GL_RG32F, "rg32f", "Copy Texture (2-Component)"},
    {4, GL_RGBA32F, "rgba32f", "Copy Texture (4-Component)"},
};
static_assert(std::size(SupportedFormats) == std::tuple_size_v<CopyPrograms>);

// Returns the index in SupportedFormats; nullopt if the volume has another format or isn't uploaded.
std::optional<size_t> FindFormat(const FilterVolume& volume)
{
    for (size_t i = 0; i < std::size(SupportedFormats); ++i) {
        const auto& supported = SupportedFormats[i];
        if (supported.channels == volume->GetChannelCount() && AreImagesValid({{volume, supported.format}}))
            return i;
    }
    return std::nullopt;
}

}

// The programs have the same source, in which "Voxel_Format" stands for the format of the voxels.
CopyPrograms CreateCopyPrograms()
{
    constexpr int sourceResource = 930;
    const String source = LoadTextResource(sourceResource);
    CopyPrograms programs;
    for (size_t i = 0; i < programs.size(); ++i) {
        const auto& [channels, format, formatInProgram, programName] = SupportedFormats[i];
        programs[i] = MakeComputeProgram(source.ReplaceAll("Voxel_Format", formatInProgram), programName);
    }
    return programs;
}

// If the destination has another voxel grid than the source, gives it the source's grid and the name "Copy Grid".
// Returns false if the graphics card has no room for it.
static bool AdaptGridAndName(const BasicVolumeTexture& source, BasicVolumeTexture& destination)
{
    const bool haveSameGrid =
        source.dimensions == destination.dimensions && source.GetExtentMm() == destination.GetExtentMm();
    if (haveSameGrid)
        return true;
    if (!destination.CopyGridFrom(source))
        return false;
    destination.name = "Copy Grid";
    return true;
}

// Copies a volume's texture, and if necessary its voxel grid. Returns false if the texture's format isn't supported, or
// if the graphics card has no room for it.
bool CopyTexture(const CopyPrograms& programs, const FilterVolume& source, const FilterVolume& destination)
{
    if (!source || !destination)
        return false;
    const std::optional<size_t> index = FindFormat(source);
    if (!index || !AdaptGridAndName(*source, *destination))
        return false;
    const unsigned format = SupportedFormats[*index].format;
    return RunFilterPass(programs[*index], {{source, format}, {destination, format}});
}

}
