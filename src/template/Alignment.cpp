#include "template/Alignment.h"

#include "foundation/VectorText.h"

#include <glm/gtc/type_ptr.hpp>
#include <glm/matrix.hpp>
#include <tinyxml2.h>

#include <algorithm>
#include <cmath>

namespace osmara {
namespace {

double ToNumber(const String& text)
{
    const double number = text.IsDouble() ? text.ToDouble() : 0;
    return std::isfinite(number) ? number : 0;
}

String ToText(const glm::dvec4& vector)
{
    return VectorToText("%x\\%y\\%z\\%w", vector);
}
String ToText(const glm::dmat4& matrix)
{
    return MatrixToText(matrix);
}

class Writer {
public:
    explicit Writer(tinyxml2::XMLNode& parent, const char* name) : element(*parent.GetDocument()->NewElement(name))
    {
        parent.InsertEndChild(&element);
    }

    template <class Value>
    Writer& Set(const char* name, const Value& value)
    {
        element.SetAttribute(name, ToText(value).c_str());
        return *this;
    }
    Writer& Set(const char* name, const std::optional<glm::dmat4>& matrix)
    {
        return matrix ? Set(name, *matrix) : *this;
    }
    Writer& SetVersion()
    {
        element.SetAttribute("Version", 1);
        return *this;
    }

    tinyxml2::XMLElement& element;
};

// An element that may be missing, and all its attributes with it.
class Reader {
public:
    Reader(const tinyxml2::XMLNode* parent, const char* name)
        : element(parent ? parent->FirstChildElement(name) : nullptr)
    {
    }

    explicit operator bool() const { return element; }
    String Text(const char* name) const { return element->Attribute(name); }
    glm::dvec4 Vector(const char* name) const { return TextToVector(Text(name)); }
    glm::dmat4 Matrix(const char* name) const { return TextToMatrix(Text(name)); }
    std::optional<glm::dmat4> MatrixIfAny(const char* name) const
    {
        return Text(name).empty() ? std::nullopt : std::optional(Matrix(name));
    }
    double Number(const char* name) const { return ToNumber(Text(name)); }

    const tinyxml2::XMLElement* const element;
};

Alignment::Global ReadPlacement(const Reader& reader)
{
    return {reader.Vector("Translate"), reader.Matrix("Rotate"), reader.Vector("Scale"), reader.Matrix("Fixed")};
}

Alignment::Area ReadArea(const tinyxml2::XMLNode& parent, const tinyxml2::XMLNode* parentOfGlobal)
{
    Alignment::Area area;
    const Reader bodyArea(&parent, "Template");
    if (!bodyArea)
        return area;
    area.bodyArea = {bodyArea.Vector("Translate"), bodyArea.Matrix("Rotate"), bodyArea.Vector("Scale"),
                     bodyArea.Matrix("Shear")};
    area.isByHand = bodyArea.element->BoolAttribute("ByHand", true);
    const Reader view(&parent, "View");
    if (!view)
        return area;
    area.view = {view.Vector("Translate"), view.Matrix("Rotate"), view.Number("Scale")};
    if (const Reader global(parentOfGlobal, "Global"); global)
        area.global = ReadPlacement(global);
    return area;
}

void WriteGlobal(tinyxml2::XMLNode& parent, const Alignment::Global& global)
{
    Writer(parent, "Global")
        .Set("Translate", global.translate)
        .Set("Rotate", global.rotate)
        .Set("Scale", global.scale)
        .Set("Fixed", global.fixed);
}

// Without the global part, whose place differs.
void WriteArea(tinyxml2::XMLNode& parent, int number, const Alignment::Area& area)
{
    if (area.bodyArea) {
        Writer written(parent, "Template");
        written.SetVersion()
            .Set("Translate", area.bodyArea->translate)
            .Set("Rotate", area.bodyArea->rotate)
            .Set("Scale", area.bodyArea->scale);
        if (area.bodyArea->shear != glm::dmat4(1))
            written.Set("Shear", area.bodyArea->shear);
        if (!area.isByHand)
            written.element.SetAttribute("ByHand", false);
        if (number != Alignment::AnyArea)
            written.element.SetAttribute("BodyArea", number);
    }
    if (area.view) {
        Writer written(parent, "View");
        written.SetVersion().Set("Translate", area.view->translate).Set("Rotate", area.view->rotate);
        written.element.SetAttribute("Scale", String(area.view->scale).c_str());
        written.Set("Orientation", area.view->orientation);
    }
}

}

String JoinNumbers(const double* values, int count, char separator)
{
    String text;
    for (int i = 0; i < count; ++i)
        text += (i > 0 ? String(separator) : String()) + String(values[i]);
    return text;
}

String MatrixToText(const glm::dmat4& matrix)
{
    return JoinNumbers(glm::value_ptr(matrix), 16, '\\');
}

glm::dvec4 TextToVector(const String& text)
{
    glm::dvec4 vector(0);
    const std::vector<String> pieces = text.Split('\\');
    for (size_t i = 0; i < std::min<size_t>(pieces.size(), 4); ++i)
        vector[glm::length_t(i)] = ToNumber(pieces[i]);
    return vector;
}

glm::dmat4 TextToMatrix(const String& text)
{
    const std::vector<String> pieces = text.Split('\\');
    if (pieces.size() != 16)
        return glm::dmat4(1);
    glm::dmat4 matrix(1);
    for (int i = 0; i < 16; ++i)
        if (pieces[i].IsDouble())
            matrix[i / 4][i % 4] = ToNumber(pieces[i]);
    const double determinant = glm::determinant(matrix);
    return std::isfinite(determinant) && std::abs(determinant) > 1e-12 ? matrix : glm::dmat4(1);
}

bool IsAsWritten(const glm::dmat4& written, const glm::dmat4& matrix)
{
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row)
            if (std::abs(written[column][row] - matrix[column][row]) > 2e-5)   // files have five decimals
                return false;
    return true;
}

const Alignment::Area* Alignment::Find(int bodyArea) const
{
    for (const int number : {bodyArea, AnyArea})
        if (const auto found = areas.find(number); found != areas.end())
            return &found->second;
    return nullptr;
}

Alignment Alignment::Read(const String& text)
{
    Alignment read;
    tinyxml2::XMLDocument document;
    if (document.Parse(text.c_str(), text.size()) != tinyxml2::XML_SUCCESS)
        return read;
    const Reader scans(&document, "Scans");
    if (scans)
        read.scanHash = scans.Text("Hash");
    const auto readArea = [&](const tinyxml2::XMLNode& parent, const tinyxml2::XMLNode* parentOfGlobal) {
        const Area area = ReadArea(parent, parentOfGlobal);
        if (area.bodyArea)
            read.areas[parent.FirstChildElement("Template")->IntAttribute("BodyArea", AnyArea)] = area;
        return area.global.has_value();
    };
    for (auto area = document.FirstChildElement("Area"); area; area = area->NextSiblingElement("Area"))
        readArea(*area, area);
    if (!readArea(document, scans.element))
        return read;

    const Reader local(scans.element, "Local");
    if (!local)
        return read;
    read.local = {ReadPlacement(local), local.Vector("Origin"), local.MatrixIfAny("Scanner")};
    if (const Reader thresholds(scans.element, "Thresholds"); thresholds)
        read.thresholds = {float(thresholds.Number("Minimum")), float(thresholds.Number("Maximum")),
                           float(thresholds.Number("Threshold"))};
    return read;
}

String Alignment::Write(int firstArea) const
{
    tinyxml2::XMLDocument document;
    const auto first = areas.find(firstArea);
    if (first != areas.end())
        WriteArea(document, firstArea, first->second);
    if (first != areas.end() && first->second.global) {
        Writer scans(document, "Scans");
        scans.SetVersion();
        if (!scanHash.empty())
            scans.element.SetAttribute("Hash", scanHash.c_str());
        WriteGlobal(scans.element, *first->second.global);
        if (local)
            Writer(scans.element, "Local")
                .Set("Translate", local->translate)
                .Set("Rotate", local->rotate)
                .Set("Scale", local->scale)
                .Set("Origin", local->origin)
                .Set("Fixed", local->fixed)
                .Set("Scanner", local->scanner);
        if (thresholds) {
            tinyxml2::XMLElement& element = Writer(scans.element, "Thresholds").element;
            element.SetAttribute("Minimum", thresholds->minimum);
            element.SetAttribute("Maximum", thresholds->maximum);
            element.SetAttribute("Threshold", thresholds->threshold);
        }
    }
    for (const auto& [number, area] : areas)
        if (number != firstArea && area.bodyArea) {
            Writer written(document, "Area");
            WriteArea(written.element, number, area);
            if (area.global)
                WriteGlobal(written.element, *area.global);
        }
    tinyxml2::XMLPrinter printer;
    document.Print(&printer);
    return printer.CStr();
}

}
