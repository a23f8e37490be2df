#include "gl/shaders/ShaderManager.h"

#include "foundation/Log.h"
#include "platform/MessageBox.h"

#include <tinyxml2.h>

#include <algorithm>
#include <optional>

namespace osmara {
namespace {

// `stage` is the XML element with a stage's text, or null. Only a text that is its first child counts.
String ReadStageText(const tinyxml2::XMLElement* stage)
{
    const tinyxml2::XMLNode* const firstChild = stage ? stage->FirstChild() : nullptr;
    const bool hasText = firstChild && firstChild->ToText();
    if (!hasText)
        return {};
    return "\n" + String(firstChild->Value()).Trim() + "\n";
}

// Replaces the includes of one stage. Included texts are expanded recursively.
class IncludeExpansion {
public:
    IncludeExpansion(const ShaderManager& library, String ShaderSource::*stage) : library(library), stage(stage) {}

    // Returns the text with the headers' texts in place of its includes.
    String Expand(const String& text)
    {
        String result;
        size_t copiedUntil = 0;
        for (size_t start = text.find(directive); start != String::npos; start = text.find(directive, copiedUntil)) {
            const Include include = ReadInclude(text, start);
            result.append(text, copiedUntil, start - copiedUntil);
            result += ExpandInclude(include);
            copiedUntil = start + include.text.size();
        }
        result.append(text, copiedUntil);
        return result;
    }

private:
    // Such as: //@include "Header Phong"
    struct Include {
        String text;
        std::optional<String> headerName;
    };

    // Reads the include that begins at `start`. It ends with the closing quote of the header's name. If there is no
    // name in quotes on the line, it ends with the line.
    static Include ReadInclude(const String& text, size_t start)
    {
        const size_t lineEnd = std::min(text.find('\n', start), text.size());
        const size_t openingQuote = text.find('"', start);
        const size_t closingQuote = openingQuote < lineEnd ? text.find('"', openingQuote + 1) : String::npos;
        const bool hasName = closingQuote < lineEnd;
        if (!hasName)
            return {text.substr(start, lineEnd - start), {}};
        const size_t nameStart = openingQuote + 1;
        return {text.substr(start, closingQuote + 1 - start), text.substr(nameStart, closingQuote - nameStart)};
    }

    // Returns the header's text. If that is impossible, returns the include itself, which the compiler ignores as a
    // comment. The header may include others, but neither itself nor one that is being expanded.
    String ExpandInclude(const Include& include)
    {
        const auto header = include.headerName ? library.FindInfo(*include.headerName) : nullptr;
        const bool includesItself = std::find(openHeaders.begin(), openHeaders.end(), header) != openHeaders.end();
        if (!header || includesItself) {
            Log("Shader include not possible: " + include.text);
            return include.text;
        }
        openHeaders.push_back(header);
        const String text = Expand(header->source.*stage);
        openHeaders.pop_back();
        return text;
    }

    static constexpr char directive[] = "//@include ";
    const ShaderManager& library;
    String ShaderSource::*stage;
    std::vector<std::shared_ptr<ShaderManager::ShaderInfo>> openHeaders;   // those that are being expanded
};

ShaderManager::ShaderInfo::Type ParseType(const String& type)
{
    if (type == "Header")
        return ShaderManager::ShaderInfo::Header;
    if (type == "Full")
        return ShaderManager::ShaderInfo::Full;
    return ShaderManager::ShaderInfo::Other;
}

// Reads the attributes of the <Geom> element. A missing attribute counts as 0.
GeometryLayout ReadLayout(const tinyxml2::XMLElement& geometry)
{
    const auto number = [&](const char* attribute) { return String(geometry.Attribute(attribute)).ToInt(); };
    return {number("VertexCount"), number("InputType"), number("OutputType")};
}

}

// Adds the definition that an XML document contains, without compiling it. Returns false if it contains none. Missing
// attributes and texts count as empty.
bool ShaderManager::ParseDefinition(const String& document)
{
    tinyxml2::XMLDocument xml;
    if (xml.Parse(document.data(), document.size()) != tinyxml2::XML_SUCCESS)
        return false;
    const tinyxml2::XMLElement* const root = xml.FirstChildElement("Shader");
    if (!root)
        return false;

    const tinyxml2::XMLElement* const geometry = root->FirstChildElement("Geom");
    const auto info = std::make_shared<ShaderInfo>();
    info->type = ParseType(root->Attribute("Type"));
    info->name = root->Attribute("Name");
    info->source.vertex = ReadStageText(root->FirstChildElement("Vert"));
    info->source.fragment = ReadStageText(root->FirstChildElement("Frag"));
    info->source.geometry = ReadStageText(geometry);
    if (!info->source.geometry.empty())
        info->layout = ReadLayout(*geometry);
    definitions.push_back(info);
    return true;
}

std::shared_ptr<ShaderManager::ShaderInfo> ShaderManager::FindInfo(const String& name) const
{
    const auto found =
        std::find_if(definitions.begin(), definitions.end(), [&](const auto& info) { return info->name == name; });
    return found == definitions.end() ? nullptr : *found;
}

std::shared_ptr<Shader> ShaderManager::GetShader(const String& name) const
{
    const auto info = FindInfo(name);
    return info ? info->shader : nullptr;
}

// Geometry stages include the fragment texts of headers, which have no geometry texts.
ShaderSource ShaderManager::ExpandIncludes(const ShaderSource& source) const
{
    return {IncludeExpansion(*this, &ShaderSource::vertex).Expand(source.vertex),
            IncludeExpansion(*this, &ShaderSource::fragment).Expand(source.geometry),
            IncludeExpansion(*this, &ShaderSource::fragment).Expand(source.fragment)};
}

// Returns whether the program can be used. If not, the user sees the driver's message.
bool ShaderManager::Compile(ShaderInfo& info)
{
    const ShaderSource source = ExpandIncludes(info.source);
    if (info.shader)
        info.shader->Rebuild(source);   // in place, so that all who hold it draw with the new program
    else
        info.shader = MakeShader(source, info.layout);
    ++CompiledProgramCount;   // the views compare this number, and are then drawn again

    const bool isUsable = info.shader->IsLinked();
    if (!isUsable)
        ShowSystemMessageBox("Shader Error", info.shader->InfoLog(), {"OK"});   // waits for the user's click
    return isUsable;
}

// Continues after a failure, but then returns false. Headers are only compiled as parts of other texts.
bool ShaderManager::CompileAll()
{
    bool areAllUsable = true;
    for (const auto& info : definitions)
        if (info->type == ShaderInfo::Full)
            areAllUsable &= Compile(*info);
    return areAllUsable;
}

// Reads the definitions from the files in resources/text whose names begin with these numbers, and compiles them.
// Numbers without a file are skipped. Returns false if any program can't be used.
bool LoadShaders()
{
    constexpr int firstId = 1000, lastId = 1500;
    GlobalShaderManager = std::make_shared<ShaderManager>();
    for (int id = firstId; id <= lastId; ++id) {
        const String document = LoadTextResource(uint16_t(id)).c_str();   // without the NUL at the end of the resource
        if (!document.empty())
            GlobalShaderManager->ParseDefinition(document);
    }
    return GlobalShaderManager->CompileAll();
}

std::shared_ptr<Shader> FindLinkedShader(const String& name)
{
    const auto library = GlobalShaderManager;
    const auto program = library ? library->GetShader(name) : nullptr;
    return program && program->IsLinked() ? program : nullptr;
}

}
