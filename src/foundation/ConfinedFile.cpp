#include "foundation/ConfinedFile.h"

#include "platform/Files.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace osmara {

std::optional<String> ReadFileInside(const String& folder, const String& name, size_t mostBytes)
{
    if (name.Find('\0') != String::npos)
        return {};
    std::error_code noFolder, noFile;
    const auto realFolder = std::filesystem::canonical(NativePath(folder), noFolder);
    const auto realFile = std::filesystem::canonical(NativePath(folder + "\\" + name), noFile);
    if (noFolder || noFile || std::ranges::mismatch(realFolder, realFile).in1 != realFolder.end())
        return {};
    const auto size = SizeOfReadableFile(realFile);
    if (!size)
        return {};
    String bytes(size_t(std::min<uint64_t>(*size, mostBytes)), '\0');
    std::ifstream file(realFile, std::ios::binary);
    file.read(bytes.data(), std::streamsize(bytes.size()));
    bytes.resize(size_t(file.gcount()));
    return bytes;
}

}
