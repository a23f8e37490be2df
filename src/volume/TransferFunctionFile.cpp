// Presets as files: a location is told in the volume's own units, so that a file fits scans with another value range.

#include "foundation/FileReplacement.h"
#include "platform/Files.h"
#include "volume/BasicVolumeTexture.h"

#include <tinyxml2.h>

#include <cmath>

namespace osmara {
namespace {

String Attribute(const tinyxml2::XMLElement& element, const char* name)
{
    return element.Attribute(name);
}

bool ReadNumber(const tinyxml2::XMLElement& element, const char* name, float& number)
{
    const String text = Attribute(element, name);
    number = text.ToFloat();
    return text.IsDouble() && std::isfinite(number);
}

}

bool BasicVolumeTexture::SaveTransferFunction(const String& path)
{
    tinyxml2::XMLDocument document;
    auto* const root = document.NewElement("TransferFunctionDescription");
    document.InsertEndChild(root);
    auto* const list = root->InsertNewChildElement("Presets");
    for (const auto& preset : GetSortedPresets()) {
        auto* const point = list->InsertNewChildElement("PresetPoint");
        point->SetAttribute("location", String::Format("%1.5f", ToRawValue(preset->Location)).c_str());
        point->SetAttribute("alpha", String::Format("%1.5f", float(preset->Alpha)).c_str());
        point->SetAttribute("color", ToHex(preset->Colour).c_str());
    }
    tinyxml2::XMLPrinter printer;
    document.Print(&printer);
    return ReplaceFile(path, printer.CStr());
}

bool BasicVolumeTexture::LoadTransferFunction(const String& path)
{
    tinyxml2::XMLDocument document;
    if (path.empty() || document.LoadFile(NativePath(path).c_str()) != tinyxml2::XML_SUCCESS)
        return false;
    const tinyxml2::XMLElement* point = document.FirstChildElement("TransferFunctionDescription");
    for (const char* const name : {"Presets", "PresetPoint"})
        point = point ? point->FirstChildElement(name) : nullptr;
    if (!point)
        return false;

    Presets presets;
    bool isBeyond = false;   // points behind the first one above the volume's range say nothing more
    for (; point && !isBeyond; point = point->NextSiblingElement()) {
        float location, alpha;
        const String color = Attribute(*point, "color");
        if (!ReadNumber(*point, "location", location) || !ReadNumber(*point, "alpha", alpha) || color.empty())
            return false;
        isBeyond = location > maximum;
        presets.push_back(
            std::make_shared<TransferFunctionPreset>(isBeyond ? 1 : ToNormalizedValue(location), alpha, Color(color)));
    }
    SetPresets(std::move(presets));
    UpdateTransferFunction();
    return true;
}

}
