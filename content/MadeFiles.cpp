#include "MadeFiles.h"

#include "foundation/FileReplacement.h"
#include "foundation/Hash.h"
#include "foundation/Paths.h"

#include <cstdio>
#include <fstream>
#include <utility>

namespace osmara::content {

// The first line of this file is the edition of the program that wrote it. Each further line has the checksum and the
// path of a sample file.
constexpr const char* listName = "\\sample-files.txt";

static String Checksum(const String& path)
{
    SHA1 hash;
    if (!hash.UpdateFile(path.c_str()))
        return {};
    hash.Finalize();
    return hash.HexDigest();
}

MadeFiles::MadeFiles(String newFolder, String newEdition)
    : folder(std::move(newFolder)), edition(std::move(newEdition)),
      alone(NativePath(folder), [isTold = false]() mutable {
          if (!std::exchange(isTold, true))
              std::puts("  Waiting for another program that is making it already");
          return false;
      })
{
    std::ifstream list(NativePath(folder + listName));
    std::string madeBy, checksum, name;
    std::getline(list, madeBy);
    while (list >> checksum >> std::ws && std::getline(list, name)) {
        const String path = folder + name;
        if (String(madeBy) == edition)
            checksums[name] = checksum;
        else if (Checksum(path) == String(checksum))
            std::remove(NativePath(path).c_str());
    }
}

bool MadeFiles::Make(const String& path, const std::function<bool(const String&)>& write)
{
    if (FileExists(path))
        return true;
    if (!write(path))
        return false;
    checksums[path.substr(folder.size())] = Checksum(path);
    return Save();
}

bool MadeFiles::Save() const
{
    String list = edition + "\n";
    for (const auto& [name, checksum] : checksums)
        list += checksum + " " + name + "\n";
    return ReplaceFile(folder + listName, list);
}

}
