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
    size_t done = 0;
    for (size_t start = text.find('%'); start != String::npos; start = text.find('%', done)) {
        const size_t end = text.find('%', start + 1);
        if (end == String::npos)
            break;
        const char* value = std::getenv(text.substr(start + 1, end - start - 1).c_str());
        result.append(text, done, start - done);
        if (value) {
            result.append(FromNativePath(value));
            done = end + 1;
        } else {
            result.append(text, start, end - start);   // the second "%" may begin the next variable
            done = end;
        }
    }
    result.append(text, done);
    return result;
}

static String ConfiguredFolder()
{
    const std::vector<String> lines = BytesToString(ReadFileBytes(BaseDirectory + "\\save_to.cfg")).Split('\n');
    String folder = lines.empty() ? String() : ExpandVariables(FromNativePath(lines.front().RemoveAll("\r")));
    if (folder.empty())
        return {};
    if (folder.back() != '\\')
        folder += '\\';
    MakeDirectories(folder);
    std::error_code error;
    return std::filesystem::is_directory(NativePath(folder), error) ? folder : String();
}

void SetUpSaveFolder()
{
    const String configured = IsThinClient() ? ConfiguredFolder() : String();
    SetDefaultFolder(configured.empty() ? BaseDirectory + "\\Viewer\\Tess\\SaveFiles\\" : configured);
    Log("Using Default Save File Directory: '" + GetDefaultFolder() + "'");
}

}
