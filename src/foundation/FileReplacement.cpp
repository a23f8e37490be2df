#include "foundation/FileReplacement.h"

#include "platform/Files.h"

#include <fstream>

namespace osmara {

FileReplacement::FileReplacement(const String& path)
    : target(ReplacementTarget(NativePath(path))), temporary(ReplacementName(target))
{
}

FileReplacement::~FileReplacement()
{
    if (!committed && temporary != target)
        RemoveFile(temporary);
}

bool FileReplacement::Commit()
{
    committed =
        temporary == target || (!IsWriteProtected(target) && FlushToDisk(temporary) && RenameFile(temporary, target));
    return committed;
}

bool ReplaceFile(const String& path, std::string_view contents)
{
    FileReplacement replacement(path);
    std::ofstream file(replacement.TemporaryPath(), std::ios::binary);
    file.write(contents.data(), contents.size());
    file.close();
    return !file.fail() && replacement.Commit();
}

}
