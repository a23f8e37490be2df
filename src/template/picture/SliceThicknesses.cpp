#include "template/picture/SliceThicknesses.h"

#include "foundation/Paths.h"

#include <tinyxml2.h>

#include <algorithm>
#include <functional>

namespace osmara {

namespace {

enum class Search { Continue, Stop };

}

// Calls the function for the entries of that body area in the file's order, until it returns Stop. If the file is
// missing or damaged, there are no entries.
static void ForEachEntry(int bodyArea, const std::function<Search(const tinyxml2::XMLElement&)>& function)
{
    const std::vector<uint8_t> bytes = ReadFileBytes(BaseDirectory + "\\Viewer\\Scans\\SliceThicknesses.xml");
    tinyxml2::XMLDocument document;
    if (document.Parse(reinterpret_cast<const char*>(bytes.data()), bytes.size()) != tinyxml2::XML_SUCCESS)
        return;
    const tinyxml2::XMLElement* root = document.FirstChildElement("SliceThicknesses");
    const tinyxml2::XMLElement* entry = root ? root->FirstChildElement("BodyArea") : nullptr;
    for (; entry; entry = entry->NextSiblingElement()) {
        const bool isOfBodyArea = String(entry->Attribute("Area")) == String(bodyArea);
        if (isOfBodyArea && function(*entry) == Search::Stop)
            return;
    }
}

// Lengths that the file doesn't contain keep their values.
void ApplySliceSize(BasicVolumeTexture& slices, int bodyArea)
{
    if (slices.dimensions.x <= 0 || slices.dimensions.y <= 0)
        return;
    ForEachEntry(bodyArea, [&](const tinyxml2::XMLElement& entry) {
        const double thicknessMm = entry.DoubleAttribute("SliceThickness");
        const double widthMm = entry.DoubleAttribute("ScaleX"), heightMm = entry.DoubleAttribute("ScaleY");
        if (thicknessMm > 0)
            slices.spacingMm.z = thicknessMm;
        if (widthMm > 0)
            slices.spacingMm.x = widthMm / slices.dimensions.x;
        if (heightMm > 0)
            slices.spacingMm.y = heightMm / slices.dimensions.y;
        return Search::Continue;   // the last entry wins
    });
}

// Uses the first entry that contains settings for the reference scan. All values are fractions of the value range.
void ApplyTextureSettings(BasicVolumeTexture& scan, int bodyArea)
{
    ForEachEntry(bodyArea, [&](const tinyxml2::XMLElement& entry) {
        const tinyxml2::XMLElement* settings = entry.FirstChildElement("Texture");
        if (!settings)
            return Search::Continue;
        const float centre = settings->FloatAttribute("WindowCenter"), width = settings->FloatAttribute("WindowWidth");
        scan.SetLower(std::clamp(centre - width / 2, 0.0f, 1.0f));
        scan.SetUpper(std::clamp(centre + width / 2, 0.0f, 1.0f));
        scan.threshold = settings->FloatAttribute("ScanThreshold", scan.threshold);
        return Search::Stop;
    });
}

}
