#include "dicom/storage/ReceivingFolder.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "platform/Folders.h"
#include "platform/Process.h"

#include <filesystem>
#include <stdexcept>

namespace osmara {

namespace {

// If the folder in the settings is called "Scratch", the hidden folders beside it are called ".Scratch-1" or
// ".Scratch-old-1".
const char* const inUseSuffix = "-";
const char* const discardedSuffix = "-old-";   // no longer used, so it may be deleted at any time

String WithoutSeparator(String folder)
{
    while (folder.size() > 1 && folder.ends_with('\\'))
        folder.pop_back();
    return folder;
}

// Whether the text is `beginning`, followed by a number.
bool IsNumbered(const std::string& text, const std::string& beginning)
{
    return text.size() > beginning.size() && text.starts_with(beginning) &&
           text.find_first_not_of("0123456789", beginning.size()) == text.npos;
}

// Creates the folder if necessary. Returns null if another program has locked it, or if it can't be written to, such as
// a leftover of another user.
std::unique_ptr<FolderLock> CreateAndLockFolder(const std::string& nativePath)
{
    if (!MakeFolders(nativePath))
        return nullptr;
    auto folderLock = std::make_unique<FolderLock>(nativePath);
    const bool isUsable = folderLock->StillLocks(nativePath) && !IsWriteProtected(nativePath);
    if (!isUsable)
        return nullptr;
    return folderLock;
}

bool IsEmptyFolder(const std::string& nativePath)
{
    std::error_code error;
    return std::filesystem::is_empty(nativePath, error) && !error;
}

}

ReceivingFolder::ReceivingFolder(const String& wanted)
    : parent(wanted.substr(0, WithoutSeparator(wanted).rfind('\\') + 1)), name(GetFileName(WithoutSeparator(wanted)))
{
}

bool ReceivingFolder::HasFolder() const
{
    MutexLock guard(lock);
    return !claimedFolders.empty();
}

// Gets an empty folder, which becomes the current one: the wanted folder or, if another program uses that, a hidden one
// beside it. Returns false if neither is possible.
bool ReceivingFolder::ClaimEmptyFolder()
{
    MutexLock guard(lock);
    const String wantedFolder = parent + name;
    if (IsProtectedFolder(NativePath(wantedFolder)))   // it must not be emptied
        return false;
    DeleteLeftovers();
    if (ClaimFolder(wantedFolder))
        return true;
    if (!ClaimHiddenFolder())
        return false;
    Log("The folder " + wantedFolder + " is taken. Files are received into " + CurrentFolder().path);
    return true;
}

// Tries several names, because another program may choose the same free one at the same time.
bool ReceivingFolder::ClaimHiddenFolder()
{
    constexpr int maxAttempts = 10;
    for (int i = 0; i < maxAttempts; ++i)
        if (ClaimFolder(FindFreeHiddenName(inUseSuffix)))
            return true;
    return false;
}

// Returns the folder for the next received file. ClaimEmptyFolder must have succeeded before. If the folder was deleted
// or renamed since then, this claims another one, or throws.
String ReceivingFolder::GetOrRecreatePath()
{
    MutexLock guard(lock);
    const bool stillExists = CurrentFolder().folderLock->StillLocks(NativePath(CurrentFolder().path));
    if (!stillExists) {
        Log("The folder of received files has gone, and is made anew");
        if (!ClaimEmptyFolder())
            throw std::runtime_error("there is no folder for received files");
    }
    return CurrentFolder().path + "\\";
}

// Deletes everything that was received. What takes too long is deleted by another process, which continues after the
// end of the program.
void ReceivingFolder::Discard()
{
    constexpr int timeoutMs = 200;   // for each folder; enough to delete a few series
    MutexLock guard(lock);
    for (const auto& [path, folderLock] : claimedFolders)
        if (folderLock->StillLocks(NativePath(path)))
            RemoveFolder(path, timeoutMs);
    claimedFolders.clear();
}

// Locks the folder against other programs, empties it, and makes it the current one. Returns false if that is
// impossible.
bool ReceivingFolder::ClaimFolder(const String& folder)
{
    const std::string nativePath = NativePath(folder);
    std::unique_ptr<FolderLock> folderLock = CreateAndLockFolder(nativePath);
    if (!folderLock)
        return false;
    // Deleting many files takes long. So RemoveFolder moves the folder away, and this claims a new one with its name.
    if (!IsEmptyFolder(nativePath))
        return RemoveFolder(folder, DontWait) && ClaimFolder(folder);
    claimedFolders.push_back({folder, std::move(folderLock)});
    return true;
}

// Deletes the hidden folders that no program uses any more: those that were discarded already, and those of programs
// that have crashed.
void ReceivingFolder::DeleteLeftovers() const
{
    std::error_code error;
    for (const FolderEntry& entry : ListFolder(NativePath(parent.empty() ? ".\\" : parent), error)) {
        const String folder = parent + entry.name;
        if (entry.isFolder && IsNumbered(entry.name, "." + name + discardedSuffix))
            DeleteInBackground(NativePath(folder), std::chrono::milliseconds(DontWait));
        if (entry.isFolder && IsNumbered(entry.name, "." + name + inUseSuffix))
            DiscardIfUnused(folder);
    }
}

// While a program uses a folder, it holds the folder's lock.
void ReceivingFolder::DiscardIfUnused(const String& folder) const
{
    const FolderLock folderLock(NativePath(folder));
    const bool isUnused = folderLock.IsHeld();
    if (isUnused)
        RemoveFolder(folder, DontWait);
}

// Frees the folder's name at once, although deleting its files may take long: they are moved to a hidden folder, which
// is deleted in the background. Waits up to `timeoutMs` for that. Returns false if the folder can't be removed.
bool ReceivingFolder::RemoveFolder(const String& folder, int timeoutMs) const
{
    const std::string nativePath = NativePath(folder);
    std::error_code error;
    const bool wasEmpty = std::filesystem::remove(nativePath, error);   // only deletes empty folders
    if (wasEmpty)
        return true;

    const std::string hiddenPath = NativePath(FindFreeHiddenName(discardedSuffix));
    if (!RenameFile(nativePath, hiddenPath))
        return false;
    const bool isDeleted = DeleteInBackground(hiddenPath, std::chrono::milliseconds(timeoutMs));
    if (!isDeleted)
        Log("Received files are left for the next start to delete, in " + FromNativePath(hiddenPath));
    return true;
}

// Returns the path of a hidden folder that doesn't exist yet. Another program may create it before the caller does.
String ReceivingFolder::FindFreeHiddenName(const char* suffix) const
{
    for (int number = 1;; ++number) {
        const String folder = parent + "." + name + suffix + String(number);
        if (!PathExists(NativePath(folder)))
            return folder;
    }
}

}
