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
    return JoinNumbers(glm::value_ptr(matrix), 16, '\\');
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
    explicit Reader(const tinyxml2::XMLElement* element) : element(element) {}

    explicit operator bool() const { return element; }
    String Text(const char* name) const { return element->Attribute(name); }
    glm::dvec4 Vector(const char* name) const { return TextToVector(Text(name)); }
    glm::dmat4 Matrix(const char* name) const { return TextToMatrix(Text(name)); }
    double Number(const char* name) const { return ToNumber(Text(name)); }

    const tinyxml2::XMLElement* const element;
};

Alignment::Global ReadPlacement(const Reader& reader)
{
    return {reader.Vector("Translate"), reader.Matrix("Rotate"), reader.Vector("Scale"), reader.Matrix("Fixed")};
}

}

String JoinNumbers(const double* values, int count, char separator)
{
    String text;
    for (int i = 0; i < count; ++i)
        text += (i > 0 ? String(separator) : String()) + String(values[i]);
    return text;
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

Alignment Alignment::Read(const String& text)
{
    Alignment read;
    tinyxml2::XMLDocument document;
    if (document.Parse(text.c_str(), text.size()) != tinyxml2::XML_SUCCESS)
        return read;

    const Reader scans(&document, "Scans");   // looked at first: it tells whose file this is
    if (scans)
        read.scanHash = scans.Text("Hash");

    const Reader bodyArea(&document, "Template");
    if (!bodyArea)
        return read;
    read.bodyArea = {bodyArea.Vector("Translate"), bodyArea.Matrix("Rotate"), bodyArea.Vector("Scale")};
    const Reader view(&document, "View");
    if (!view)
        return read;
    read.view = {view.Vector("Translate"), view.Matrix("Rotate"), view.Number("Scale")};
    const Reader global(scans.element, "Global");
    if (!global)
        return read;
    read.global = ReadPlacement(global);
    const Reader local(scans.element, "Local");
    if (!local)
        return read;
    read.local = {ReadPlacement(local), local.Vector("Origin")};
    for (auto next = local.element->NextSiblingElement("Local"); next; next = next->NextSiblingElement("Local")) {
        const Reader other(next);
        read.registered.push_back(
            {other.Text("Name"), other.Text("Hash"), other.Vector("Translate"), other.Matrix("Rotate")});
    }
    if (const Reader thresholds(scans.element, "Thresholds"); thresholds)
        read.thresholds = {float(thresholds.Number("Minimum")), float(thresholds.Number("Maximum")),
                           float(thresholds.Number("Threshold"))};
    return read;
}

String Alignment::Write() const
{
    tinyxml2::XMLDocument document;
    if (bodyArea)
        Writer(document, "Template")
            .SetVersion()
            .Set("Translate", bodyArea->translate)
            .Set("Rotate", bodyArea->rotate)
            .Set("Scale", bodyArea->scale);
    if (view) {
        Writer written(document, "View");
        written.SetVersion().Set("Translate", view->translate).Set("Rotate", view->rotate);
        written.element.SetAttribute("Scale", String(view->scale).c_str());
        written.Set("Orientation", view->orientation);
    }
    if (global) {
        Writer scans(document, "Scans");
        scans.SetVersion();
        if (!scanHash.empty())
            scans.element.SetAttribute("Hash", scanHash.c_str());
        Writer(scans.element, "Global")
            .Set("Translate", global->translate)
            .Set("Rotate", global->rotate)
            .Set("Scale", global->scale)
            .Set("Fixed", global->fixed);
        if (local)
            Writer(scans.element, "Local")
                .Set("Translate", local->translate)
                .Set("Rotate", local->rotate)
                .Set("Scale", local->scale)
                .Set("Origin", local->origin)
                .Set("Fixed", local->fixed);
        for (const Registered& other : registered) {
            Writer written(scans.element, "Local");
            written.element.SetAttribute("Name", other.name.c_str());
            written.element.SetAttribute("Hash", other.hash.c_str());
            written.Set("Translate", other.translate).Set("Rotate", other.rotate);
        }
        if (thresholds) {
            tinyxml2::XMLElement& element = Writer(scans.element, "Thresholds").element;
            element.SetAttribute("Minimum", thresholds->minimum);
            element.SetAttribute("Maximum", thresholds->maximum);
            element.SetAttribute("Threshold", thresholds->threshold);
        }
    }
    tinyxml2::XMLPrinter printer;
    document.Print(&printer);
    return printer.CStr();
}

}
