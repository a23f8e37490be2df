#include "gl/shaders/ShaderManager.h"

#include "foundation/Log.h"
#include "platform/MessageBox.h"

#include <tinyxml2.h>

#include <algorithm>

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

    // Returns the text with the headers' texts in place of its includes. An include is the word `directive`, and then
    // the header's name in quotes on the same line.
    String Expand(const String& text)
    {
        String result;
        size_t copiedUntil = 0;
        for (size_t start = text.find(directive); start != String::npos; start = text.find(directive, copiedUntil)) {
            result.append(text, copiedUntil, start - copiedUntil);
            const size_t lineEnd = std::min(text.find('\n', start), text.size());
            const size_t openingQuote = text.find('"', start);
            const size_t closingQuote = openingQuote < lineEnd ? text.find('"', openingQuote + 1) : String::npos;
            const bool hasName = closingQuote < lineEnd;
            copiedUntil = hasName ? closingQuote + 1 : lineEnd;

            const String include = text.substr(start, copiedUntil - start);
            if (hasName)
                result += ExpandHeader(text.substr(openingQuote + 1, closingQuote - openingQuote - 1), include);
            else
                result += Refuse(include);
        }
        result.append(text, copiedUntil);
        return result;
    }

private:
    // Returns the header's text, expanded, or the include itself if the header is unknown or includes itself.
    String ExpandHeader(const String& name, const String& include)
    {
        const auto header = library.FindInfo(name);
        const bool includesItself = std::find(openHeaders.begin(), openHeaders.end(), header) != openHeaders.end();
        if (!header || includesItself)
            return Refuse(include);
        openHeaders.push_back(header);
        const String text = Expand(header->source.*stage);
        openHeaders.pop_back();
        return text;
    }

    static String Refuse(const String& include)
    {
        Log("Shader include not possible: " + include);
        return include;   // which the compiler ignores as a comment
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

}

// Adds the definition that an XML document contains, without compiling it. Returns false if it contains none.
bool ShaderManager::ParseDefinition(const String& document)
{
    tinyxml2::XMLDocument xml;
    if (xml.Parse(document.data(), document.size()) != tinyxml2::XML_SUCCESS)
        return false;
    const tinyxml2::XMLElement* const root = xml.FirstChildElement("Shader");
    if (!root)
        return false;

    const auto info = std::make_shared<ShaderInfo>();
    info->type = ParseType(root->Attribute("Type"));
    info->name = root->Attribute("Name");
    info->source.vertex = ReadStageText(root->FirstChildElement("Vert"));
    info->source.fragment = ReadStageText(root->FirstChildElement("Frag"));
    const tinyxml2::XMLElement* const geometry = root->FirstChildElement("Geom");
    info->source.geometry = ReadStageText(geometry);
    if (!info->source.geometry.empty()) {
        const auto number = [&](const char* attribute) { return String(geometry->Attribute(attribute)).ToInt(); };
        info->layout = {number("VertexCount"), number("InputType"), number("OutputType")};
    }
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

// Returns whether the program can be used. If not, this also shows the driver's message, and waits until the user
// closes it. An existing program is compiled again in place, so that all who hold it draw with the new one.
bool ShaderManager::Compile(ShaderInfo& info)
{
    const ShaderSource source = ExpandIncludes(info.source);
    if (info.shader)
        info.shader->Rebuild(source);
    else
        info.shader = MakeShader(source, info.layout);
    ++CompiledProgramCount;   // the views are then drawn again
    if (!info.shader->IsLinked())
        ShowSystemMessageBox("Shader Error", info.shader->InfoLog(), {"OK"});
    return info.shader->IsLinked();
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
bool LoadShaders()
{
    constexpr int firstId = 1000, lastId = 1500;
    GlobalShaderManager = std::make_shared<ShaderManager>();
    for (int id = firstId; id <= lastId; ++id) {
        const String document = LoadTextResource(uint16_t(id));   // empty if there is none with this number
        if (!document.empty())
            GlobalShaderManager->ParseDefinition(document.c_str());   // c_str() leaves out the final NUL of the text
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
