#include "foundation/FileReplacement.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"

#include <cerrno>
#include <fstream>
#include <system_error>
#include <utility>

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
    errno = EACCES;   // stays if the old file is write-protected; otherwise, the step that fails sets its own reason
    committed =
        temporary == target || (!IsWriteProtected(target) && FlushToDisk(temporary) && RenameFile(temporary, target));
    return committed;
}

static thread_local int writeError = 0;

bool ReplaceFile(const String& path, std::string_view contents)
{
    FileReplacement replacement(path);
    std::ofstream file(replacement.TemporaryPath(), std::ios::binary);
    file.write(contents.data(), contents.size());
    file.close();
    const bool isWritten = !file.fail() && replacement.Commit();
    writeError = isWritten ? 0 : errno;
    return isWritten;
}

String LastWriteError()
{
    const int error = std::exchange(writeError, 0);   // no later message may repeat it
    if (error == EINVAL)   // from USB sticks, for a name with a colon or with letters that they don't know
        return "This disk can't hold a file of this name.";
    return error == 0 ? String() : String(std::generic_category().message(error)) + ".";
}

std::optional<String> MoveAside(const String& path)
{
    try {
        if (!PathExists(NativePath(path)))
            return String();
        String kept = path + ".old";
        for (int number = 2; PathExists(NativePath(kept)); ++number)
            kept = path + ".old" + String(number);
        if (RenameFile(NativePath(path), NativePath(kept)))
            return kept;
    } catch (const std::exception& error) {
        Log(path + " stays where it is: " + error.what());
    }
    return std::nullopt;
}

bool MoveUnusableSettingsAside(const String& path, bool isOthers)
{
    if (isOthers) {
        Log(path + " holds no settings of this program, and stays as it is: the defaults are used");
        return false;
    }
    const std::optional<uint64_t> size = SizeOfReadableFile(NativePath(path));
    if (size ? ReadFileBytes(path).size() < *size : MayExist(path)) {
        Log(path + " cannot be read: the defaults are used");
        return false;
    }
    if (size.value_or(0) == 0)
        return true;
    const std::optional<String> kept = MoveAside(path);
    if (kept)
        Log(path + " has nothing to use, and is replaced by the defaults. The old text is in " + *kept);
    return kept.has_value();
}

}
