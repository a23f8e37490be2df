#include "template/picture/BMPSet.h"

#include "foundation/FileList.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gl/textures/PictureFile.h"
#include "knowledge/TumorStages.h"
#include "structures/ElementManager.h"
#include "template/picture/SliceThicknesses.h"

#include <algorithm>
#include <cctype>
#include <optional>
#include <span>
#include <string_view>

namespace osmara {
namespace {

// The parts of a file name that begins like "0000042.010.R": the structure's id, the slice's index, and the patient's
// side, which is L or R.
struct OverlayName {
    int elementId = 0, slice = 0;
    char side = 0;
};

// In a pattern, d stands for a digit and s for the letter of a side. Any other character stands for itself.
bool FitsPattern(char patternCharacter, char character)
{
    if (patternCharacter == 'd')
        return std::isdigit(static_cast<unsigned char>(character)) != 0;
    if (patternCharacter == 's')
        return character == 'L' || character == 'R';
    return character == patternCharacter;
}

// Returns nullopt if the file's name has another form. Whatever follows the letter of the side is ignored.
std::optional<OverlayName> ParseOverlayName(const String& fileName)
{
    constexpr std::string_view pattern = "ddddddd.ddd.s";   // id, slice and side
    constexpr size_t endOfId = pattern.find('.'), endOfSlice = pattern.rfind('.');
    if (fileName.size() < pattern.size() || !std::equal(pattern.begin(), pattern.end(), fileName.begin(), FitsPattern))
        return std::nullopt;
    const String id = fileName.Substring(0, endOfId);
    const String slice = fileName.Substring(endOfId + 1, endOfSlice - endOfId - 1);
    return OverlayName{.elementId = id.ToInt(), .slice = slice.ToInt(), .side = fileName[endOfSlice + 1]};
}

// Whether the user sees the half of the structure to which the overlay belongs.
bool IsHalfShown(const OverlayName& overlay)
{
    constexpr bool createIfMissing = false;
    const auto element = ElementManager::GetElement(overlay.elementId, createIfMissing);
    if (!element)
        return false;
    // showLeft refers to the left of the screen: the patient's right.
    return overlay.side == 'R' ? element->showLeft : element->showRight;
}

// Blends a picture of the same size over the grey values of a slice, which are from 0 to 1. The picture's own values
// are in its red channel.
void BlendOver(std::span<float> slice, const DecodedPicture& picture)
{
    for (size_t i = 0; i < slice.size(); ++i) {
        const uint8_t* const pixel = &picture.rgba[4 * i];
        const double value = pixel[0] / 256.0, alpha = pixel[3] / 256.0;
        slice[i] = static_cast<float>((1 - alpha) * slice[i] + alpha * value);
    }
}

}

// Loads the template's slices from a file such as "S4.tiny". Returns false if `bodyArea` isn't a number, or its file
// can't be read.
bool BMPSet::LoadArea(const String& bodyArea)
{
    if (!bodyArea.IsInteger())
        return false;
    const int number = bodyArea.ToInt();
    if (!LoadSetFile(BaseDirectory + "\\Viewer\\Scans\\S" + String(number) + ".tiny", shared_from_this()))
        return false;
    ApplySliceSize(*this, number);
    // The hash identifies the slices. It is computed on the first call: here, before ApplyDynamicTextures changes them.
    GetDataHash();
    return true;
}

// Shows the structures around a tumour, and draws them into the slices. The order matters: ApplyOverlay leaves out the
// structures that are hidden. Call this before the volume is uploaded, because the texture isn't updated afterwards.
void BMPSet::ApplyDynamicTextures(int bodyArea, int tumourKey, int side)
{
    ShowTumourSite(tumourKey, side);
    LogEnter("Loading Dynamic Textures");
    FileList pictures;
    constexpr bool withSubfolders = false;
    pictures.Scan(BaseDirectory + "\\Viewer\\Scans\\" + String(bodyArea) + "\\Dynamic\\", withSubfolders, ".png");
    for (const FileEntry& file : pictures.files)
        ApplyOverlay(file.path);
    LogLeave("Loading Dynamic Textures");
}

// Draws the picture of a structure into its slice, if that half of the structure is shown. The file's name says which
// structure, slice and half. Files with other names are ignored, and so are pictures that don't fit the slices.
void BMPSet::ApplyOverlay(const String& path)
{
    const auto name = ParseOverlayName(GetFileName(path));
    if (!name || !IsHalfShown(*name))
        return;
    const auto picture = DecodePicture(ReadFileBytes(path));
    const bool hasSizeOfSlices = picture && picture->width == dimensions.x && picture->height == dimensions.y;
    if (!hasSizeOfSlices || name->slice >= dimensions.z)
        return;

    const size_t voxelsPerSlice = size_t(dimensions.x) * dimensions.y;
    const size_t firstVoxel = voxelsPerSlice * name->slice;
    const bool isSliceLoaded = voxels.size() >= firstVoxel + voxelsPerSlice;
    if (isSliceLoaded)
        BlendOver(std::span(voxels).subspan(firstVoxel, voxelsPerSlice), *picture);
}

}
