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

// A device or a pipe can't be replaced, so there is no temporary file.
bool FileReplacement::IsWrittenDirectly() const
{
    return temporary == target;
}

FileReplacement::~FileReplacement()
{
    if (!committed && !IsWrittenDirectly())
        RemoveFile(temporary);
}

// Replaces the old file by the new one, which must be closed. Returns false, with the reason in errno, if that fails.
bool FileReplacement::Commit()
{
    if (IsWrittenDirectly()) {   // a device or a pipe has received everything already
        committed = true;
        return true;
    }
    errno = EACCES;   // the reason if the old file is write-protected; the other two steps set their own reasons
    committed = !IsWriteProtected(target) && FlushToDisk(temporary) && RenameFile(temporary, target);
    return committed;
}

static thread_local int lastWriteErrno = 0;   // 0 if the thread's last ReplaceFile has succeeded

// Writes the file completely. If that fails, returns false and leaves the old one; LastWriteError then has the reason.
bool ReplaceFile(const String& path, std::string_view contents)
{
    FileReplacement replacement(path);
    std::ofstream file(replacement.TemporaryPath(), std::ios::binary);
    file.write(contents.data(), contents.size());
    file.close();
    const bool isWritten = !file.fail() && replacement.Commit();
    lastWriteErrno = isWritten ? 0 : errno;
    return isWritten;
}

// A sentence for the user: why this thread's last ReplaceFile has failed. Empty if it has succeeded, and also when
// called again for the same failure.
String LastWriteError()
{
    const int error = std::exchange(lastWriteErrno, 0);   // so that no later message repeats it
    if (error == EINVAL)   // from USB sticks, for a name with a colon or with letters that they don't know
        return "This disk can't hold a file of this name.";
    return error == 0 ? String() : String(std::generic_category().message(error)) + ".";
}

// Renames a file to the first free name of "NAME.old", "NAME.old2" and so on. Returns the new path: an empty one if
// there was no file, and nullopt if the file could not be renamed.
std::optional<String> MoveAside(const String& path)
{
    try {
        if (!PathExists(NativePath(path)))
            return String();
        String newPath = path + ".old";
        for (int number = 2; PathExists(NativePath(newPath)); ++number)
            newPath = path + ".old" + String(number);
        if (RenameFile(NativePath(path), NativePath(newPath)))
            return newPath;
    } catch (const std::exception& error) {
        Log(path + " stays where it is: " + error.what());
    }
    return std::nullopt;
}

// Called for a settings file without any usable setting. Returns whether the caller may write a new file there, and
// logs what has become of the old one.
bool MoveUnusableSettingsAside(const String& path, bool belongsToAnotherProgram)
{
    if (belongsToAnotherProgram) {
        Log(path + " holds no settings of this program, and stays as it is: the defaults are used");
        return false;
    }

    const std::optional<uint64_t> size = SizeOfReadableFile(NativePath(path));
    const bool isMissing = !size && !MayExist(path);
    const bool isEmpty = size && *size == 0;
    if (isMissing || isEmpty)
        return true;
    const bool isReadable = size && ReadFileBytes(path).size() >= *size;
    if (!isReadable) {   // it may well have usable settings
        Log(path + " cannot be read: the defaults are used");
        return false;
    }

    const std::optional<String> newPath = MoveAside(path);
    if (newPath)
        Log(path + " has nothing to use, and is replaced by the defaults. The old text is in " + *newPath);
    return newPath.has_value();
}

}
