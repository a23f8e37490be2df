#include "document/SaveFolder.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gui/HeadControl.h"

#include <cstdlib>
#include <filesystem>

namespace osmara {

// Replaces environment variables, as in "%HOME%\Scans". A variable that is not set stays as it is written.
static String ExpandVariables(const String& text)
{
    String result;
    size_t copied = 0;   // the text before this position is already in the result
    for (;;) {
        const size_t start = text.find('%', copied);
        const size_t end = start == String::npos ? String::npos : text.find('%', start + 1);
        if (end == String::npos)
            break;

        const String name = text.substr(start + 1, end - start - 1);
        if (const char* const value = std::getenv(name.c_str())) {
            result.append(text, copied, start - copied);
            result.append(FromNativePath(value));
            copied = end + 1;
        } else {
            result.append(text, copied, end - copied);
            copied = end;   // the second "%" may begin the next variable
        }
    }
    result.append(text, copied);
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
