#include "template/picture/BMPSet.h"

#include "foundation/FileList.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gl/textures/PictureFile.h"
#include "knowledge/TumorStages.h"
#include "structures/ElementManager.h"
#include "template/picture/SliceThicknesses.h"

#include <cctype>
#include <optional>
#include <string_view>

namespace osmara {
namespace {

// The parts of a file name that begins like "0000042.010.R": the structure's id, the slice's index, and the patient's
// side, which is L or R.
struct OverlayName {
    int elementId = 0, slice = 0;
    char side = 0;
};

// Returns nullopt if the file's name has another form.
std::optional<OverlayName> ParseOverlayName(const String& fileName)
{
    constexpr std::string_view pattern = "ddddddd.ddd.s";   // d stands for a digit, s for a side
    if (fileName.size() < pattern.size())
        return std::nullopt;
    for (size_t i = 0; i < pattern.size(); ++i) {
        const char c = fileName[i];
        bool fits = c == pattern[i];
        if (pattern[i] == 'd')
            fits = std::isdigit(static_cast<unsigned char>(c)) != 0;
        else if (pattern[i] == 's')
            fits = c == 'L' || c == 'R';
        if (!fits)
            return std::nullopt;
    }
    return OverlayName{
        .elementId = fileName.Substring(0, 7).ToInt(), .slice = fileName.Substring(8, 3).ToInt(), .side = fileName[12]};
}

}

// Returns false if the text is no number, or there are no slices of that body area.
bool BMPSet::LoadArea(const String& bodyArea)
{
    if (!bodyArea.IsInteger())
        return false;
    const int number = bodyArea.ToInt();
    if (!LoadSetFile(BaseDirectory + "\\Viewer\\Scans\\S" + String(number) + ".tiny", shared_from_this()))
        return false;
    ApplySliceSize(*this, number);
    GetDataHash();   // stores the hash of the slices before overlays change them
    return true;
}

// Call this before the volume is uploaded. The pictures in the folder "Dynamic" only appear in the slices if their
// structure is shown for this tumour.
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

// Blends a picture of a structure into its slice if that half of the structure is shown. Does nothing if the file's
// name has another form, or the picture doesn't fit the slices.
void BMPSet::ApplyOverlay(const String& path)
{
    const auto name = ParseOverlayName(GetFileName(path));
    if (!name)
        return;
    constexpr bool createIfMissing = false;
    const auto element = ElementManager::GetElement(name->elementId, createIfMissing);
    if (!element)
        return;
    // showLeft refers to the left of the screen: the patient's right.
    const bool isShown = name->side == 'R' ? element->showLeft : element->showRight;
    if (!isShown)
        return;
    const auto picture = DecodePicture(ReadFileBytes(path));
    const bool fitsSlices = picture && picture->width == dimensions.x && picture->height == dimensions.y;
    if (!fitsSlices || name->slice >= dimensions.z)
        return;

    const size_t voxelsPerSlice = size_t(dimensions.x) * dimensions.y;
    const size_t firstVoxel = voxelsPerSlice * name->slice;
    if (voxels.size() < firstVoxel + voxelsPerSlice)
        return;
    for (size_t i = 0; i < voxelsPerSlice; ++i) {
        const uint8_t* const pixel = &picture->rgba[4 * i];
        const double red = pixel[0] / 256.0, alpha = pixel[3] / 256.0;
        float& voxel = voxels[firstVoxel + i];
        voxel = static_cast<float>((1 - alpha) * voxel + alpha * red);   // red contains the picture's value
    }
}

}
