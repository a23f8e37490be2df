#include "template/BMPSet.h"

#include "foundation/FileList.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "knowledge/TumorStages.h"
#include "structures/ElementManager.h"
#include "template/SliceThicknesses.h"

#include <png.h>

#include <algorithm>
#include <cctype>
#include <optional>

namespace osmara {
namespace {

void Show(int32_t elementId, const ShownSides& sides)
{
    ElementManager::SetVisible(ElementManager::GetElement(elementId, true), true, true, sides.showLeft, sides.showRight, true);
}

void ShowTumourSite(int tumourKey, int side)
{
    const auto stages = TumorStages();
    const auto found = stages->find(tumourKey);
    if (found == stages->end())
        return;
    const TumorStage& stage = found->second;
    Show(stage.targetId, SideFlags(side, true, false));
    if (side < 0 || side > 2)
        return;
    for (const TumorStage::Structure& structure : stage.elements)
        Show(structure.elementId, SideFlags(side, structure.sameSide, structure.otherSide));
}

// "0000042.010.R" and more: the structure, the slice's index, and the half of the picture by its letter.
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
        const bool fits = pattern[i] == 'd' ? std::isdigit(static_cast<unsigned char>(c)) != 0
                        : pattern[i] == 's' ? c == 'L' || c == 'R'
                                            : c == pattern[i];
        if (!fits)
            return std::nullopt;
    }
    return OverlayName{file.Substring(0, 7).ToInt(), file.Substring(8, 3).ToInt(), file[12]};
}

struct Picture {
    int width = 0, height = 0;
    std::vector<uint8_t> rgba;   // the top row first
};

std::optional<Picture> ReadPng(const String& path)
{
    const std::vector<uint8_t> bytes = ReadFileBytes(path);
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size()))
        return std::nullopt;
    image.format = PNG_FORMAT_RGBA;
    Picture picture{int(image.width), int(image.height), {}};
    if (image.width <= 16384 && image.height <= 16384) {
        picture.rgba.resize(PNG_IMAGE_SIZE(image));
        if (png_image_finish_read(&image, nullptr, picture.rgba.data(), 0, nullptr))
            return picture;
    }
    png_image_free(&image);
    return std::nullopt;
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
    GetDataHash();   // of the slices alone, before anything is laid over them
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
    const auto picture = ReadPng(path);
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
