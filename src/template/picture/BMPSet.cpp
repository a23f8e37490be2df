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

namespace osmara {
namespace {

// The parts of a file name that begins like "0000042.010.R": the structure's id, the slice's index, and the patient's
// side, which is L or R.
struct OverlayName {
    int elementId = 0, slice = 0;
    char side = 0;
};

std::optional<OverlayName> ParseOverlayName(const String& file)
{
    constexpr const char* pattern = "ddddddd.ddd.s";
    if (file.size() < 13)
        return std::nullopt;
    for (int i = 0; i < 13; ++i) {
        const char c = file[i];
        const bool fits = pattern[i] == 'd'   ? std::isdigit(static_cast<unsigned char>(c)) != 0
                          : pattern[i] == 's' ? c == 'L' || c == 'R'
                                              : c == pattern[i];
        if (!fits)
            return std::nullopt;
    }
    return OverlayName{file.Substring(0, 7).ToInt(), file.Substring(8, 3).ToInt(), file[12]};
}

}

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

void BMPSet::ApplyDynamicTextures(int bodyArea, int tumourKey, int side)
{
    ShowTumourSite(tumourKey, side);
    LogEnter("Loading Dynamic Textures");
    FileList list;
    list.Scan(BaseDirectory + "\\Viewer\\Scans\\" + String(bodyArea) + "\\Dynamic\\", false, ".png");
    for (const FileEntry& file : list.files)
        ApplyOverlay(file.path);
    LogLeave("Loading Dynamic Textures");
}

void BMPSet::ApplyOverlay(const String& path)
{
    const auto name = ParseOverlayName(GetFileName(path));
    const auto element = name ? ElementManager::GetElement(name->elementId, false) : nullptr;
    if (!element || !(name->side == 'R' ? element->showLeft : element->showRight))
        return;
    const auto picture = DecodePicture(ReadFileBytes(path));
    if (!picture || picture->width != dimensions.x || picture->height != dimensions.y || name->slice >= dimensions.z)
        return;

    const size_t count = size_t(dimensions.x) * dimensions.y, first = count * name->slice;
    if (voxels.size() < first + count)
        return;
    for (size_t i = 0; i < count; ++i) {
        const double red = picture->rgba[4 * i] / 256.0, alpha = picture->rgba[4 * i + 3] / 256.0;
        float& voxel = voxels[first + i];
        voxel = static_cast<float>((1 - alpha) * voxel + alpha * red);
    }
}

}
