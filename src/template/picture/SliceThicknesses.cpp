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

// Sets the lengths that the entry contains, and leaves the others as they are. The attributes ScaleX and ScaleY are the
// width and height of a whole slice in millimetres.
static void ApplyLengths(BasicVolumeTexture& slices, const tinyxml2::XMLElement& entry)
{
    const double thicknessMm = entry.DoubleAttribute("SliceThickness");   // 0 if it is missing
    const double widthMm = entry.DoubleAttribute("ScaleX"), heightMm = entry.DoubleAttribute("ScaleY");
    if (thicknessMm > 0)
        slices.spacingMm.z = thicknessMm;
    if (widthMm > 0)
        slices.spacingMm.x = widthMm / slices.dimensions.x;
    if (heightMm > 0)
        slices.spacingMm.y = heightMm / slices.dimensions.y;
}

// If several entries contain a length, the last one counts.
void ApplySliceSize(BasicVolumeTexture& slices, int bodyArea)
{
    if (slices.dimensions.x <= 0 || slices.dimensions.y <= 0)
        return;
    ForEachEntry(bodyArea, [&](const tinyxml2::XMLElement& entry) {
        ApplyLengths(slices, entry);
        return Search::Continue;
    });
}

// Sets the scan's window and threshold. All values are fractions of its value range. A missing threshold stays as it
// is, but a missing window becomes empty, from 0 to 0.
static void ApplyWindowAndThreshold(BasicVolumeTexture& scan, const tinyxml2::XMLElement& settings)
{
    const float centre = settings.FloatAttribute("WindowCenter"), width = settings.FloatAttribute("WindowWidth");
    scan.SetLower(std::clamp(centre - width / 2, 0.0f, 1.0f));
    scan.SetUpper(std::clamp(centre + width / 2, 0.0f, 1.0f));
    scan.threshold = settings.FloatAttribute("ScanThreshold", scan.threshold);
}

// Uses the first entry that contains an element "Texture": the settings for the body area's reference scan.
void ApplyTextureSettings(BasicVolumeTexture& scan, int bodyArea)
{
    ForEachEntry(bodyArea, [&](const tinyxml2::XMLElement& entry) {
        const tinyxml2::XMLElement* settings = entry.FirstChildElement("Texture");
        if (!settings)
            return Search::Continue;
        ApplyWindowAndThreshold(scan, *settings);
        return Search::Stop;
    });
}

}
