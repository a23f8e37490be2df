#include "foundation/ConfinedFile.h"

#include "platform/Files.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace osmara {

// Whether the path begins with all parts of the folder's path. Both must be free of links and "..".
static bool IsBelow(const std::filesystem::path& folder, const std::filesystem::path& path)
{
    return std::ranges::mismatch(folder, path).in1 == folder.end();
}

// Returns the first `mostBytes` of the file. The name may come from an untrusted source, so nothing is returned if it
// leads out of the folder, by ".." or by a link.
std::optional<String> ReadFileInside(const String& folder, const String& name, size_t mostBytes)
{
    if (name.Find('\0') != String::npos)   // the system would ignore what follows
        return {};
    std::error_code folderError, fileError;
    const auto realFolder = std::filesystem::canonical(NativePath(folder), folderError);
    const auto realFile = std::filesystem::canonical(NativePath(folder + "\\" + name), fileError);
    if (folderError || fileError || !IsBelow(realFolder, realFile))
        return {};

    const std::optional<uint64_t> size = SizeOfReadableFile(realFile);   // nothing for folders and pipes
    if (!size)
        return {};
    String bytes(size_t(std::min<uint64_t>(*size, mostBytes)), '\0');
    std::ifstream file(realFile, std::ios::binary);
    file.read(bytes.data(), std::streamsize(bytes.size()));
    bytes.resize(size_t(file.gcount()));   // less if the file has become shorter
    return bytes;
}

}
