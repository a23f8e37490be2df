#include "document/SaveFolder.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gui/HeadControl.h"

#include <cstdlib>
#include <filesystem>
#include <optional>

namespace osmara {

namespace {

struct VariableInText {
    String value;
    size_t end;   // the position after the second "%"
};

}

// Returns the environment variable, such as "%HOME%", that begins at this position of the text. Returns nothing if none
// begins there, or if it is not set.
static std::optional<VariableInText> FindVariableAt(const String& text, size_t start)
{
    const size_t secondPercent = text[start] == '%' ? text.find('%', start + 1) : String::npos;
    if (secondPercent == String::npos)
        return {};
    const String name = text.substr(start + 1, secondPercent - start - 1);
    const char* const value = std::getenv(name.c_str());
    if (!value)
        return {};
    return VariableInText{FromNativePath(value), secondPercent + 1};
}

// Replaces environment variables, as in "%HOME%\Scans". A variable that is not set stays as it is written.
static String ExpandVariables(const String& text)
{
    String result;
    size_t position = 0;
    while (position < text.size())
        if (const auto variable = FindVariableAt(text, position)) {
            result.append(variable->value);
            position = variable->end;
        } else {
            result.push_back(text[position]);
            ++position;
        }
    return result;
}

// Returns the folder in the first line of "save_to.cfg", and creates it if necessary. Empty if none is configured, or
// if it can't be created.
static String FindConfiguredFolder()
{
    const std::vector<String> lines = BytesToString(ReadFileBytes(BaseDirectory + "\\save_to.cfg")).Split('\n');
    if (lines.empty())
        return {};
    String folder = ExpandVariables(FromNativePath(lines.front().RemoveAll("\r")));
    if (folder.empty())
        return {};
    if (folder.back() != '\\')
        folder += '\\';
    MakeDirectories(folder);
    std::error_code ignoredError;
    const bool exists = std::filesystem::is_directory(NativePath(folder), ignoredError);
    return exists ? folder : String();
}

// Sets the folder in which file dialogs start. Only a thin client can have another one than the standard folder.
void SetUpSaveFolder()
{
    const String configured = IsThinClient() ? FindConfiguredFolder() : String();
    SetDefaultFolder(configured.empty() ? BaseDirectory + "\\Viewer\\Tess\\SaveFiles\\" : configured);
    Log("Using Default Save File Directory: '" + GetDefaultFolder() + "'");
}

}
