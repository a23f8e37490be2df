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

}

ReceivingFolder::ReceivingFolder(const String& wanted)
    : parent(wanted.substr(0, WithoutSeparator(wanted).rfind('\\') + 1)), name(GetFileName(WithoutSeparator(wanted)))
{
}

bool ReceivingFolder::ClaimEmptyFolder()
{
    MutexLock guard(lock);
    const String wantedFolder = parent + name;
    if (ContainsProgramFolder(NativePath(wantedFolder)))   // it must not be emptied
        return false;
    DeleteLeftovers();

    bool isClaimed = ClaimFolder(wantedFolder);
    constexpr int maxAttempts = 10;   // another program may choose the same free name at the same time
    for (int i = 0; i < maxAttempts && !isClaimed; ++i)
        isClaimed = ClaimFolder(FindFreeHiddenName(inUseSuffix));
    if (isClaimed && claimedFolders.back().path != wantedFolder)
        Log("The folder " + wantedFolder + " is taken. Files are received into " + claimedFolders.back().path);
    return isClaimed;
}

String ReceivingFolder::GetOrRecreatePath()
{
    MutexLock guard(lock);
    const ClaimedFolder& current = claimedFolders.back();
    const bool stillExists = current.folderLock->StillLocks(NativePath(current.path));
    if (!stillExists) {
        Log("The folder of received files has gone, and is made anew");
        if (!ClaimEmptyFolder())
            throw std::runtime_error("there is no folder for received files");
    }
    return claimedFolders.back().path + "\\";   // may be another folder by now
}

void ReceivingFolder::Discard()
{
    constexpr int timeoutMs = 200;   // enough to delete a few series before the program ends
    MutexLock guard(lock);
    for (const auto& [path, folderLock] : claimedFolders)
        if (folderLock->StillLocks(NativePath(path)))
            MoveToDiscarded(path, timeoutMs);
    claimedFolders.clear();
}

// Creates the folder if necessary. Returns false if another program uses it, or if it can't be written to or emptied.
bool ReceivingFolder::ClaimFolder(const String& folder)
{
    const std::string nativePath = NativePath(folder);
    if (!MakeFolders(nativePath))
        return false;
    auto folderLock = std::make_unique<FolderLock>(nativePath);
    const bool isLocked = folderLock->StillLocks(nativePath);
    if (!isLocked || IsWriteProtected(nativePath))   // in use, or a leftover of another user
        return false;

    std::error_code error;
    const bool isEmpty = std::filesystem::is_empty(nativePath, error) && !error;
    if (!isEmpty)   // its files are deleted in the background, so a new folder replaces it
        return MoveToDiscarded(folder, DontWait) && ClaimFolder(folder);
    claimedFolders.push_back({folder, std::move(folderLock)});
    return true;
}

// Deletes the hidden folders that no program uses any more. A program that has crashed leaves its folder behind.
void ReceivingFolder::DeleteLeftovers() const
{
    const auto isHiddenFolder = [&](const FolderEntry& entry, const char* suffix) {
        const String nameWithoutNumber = "." + name + suffix;
        return entry.isFolder && entry.name.starts_with(nameWithoutNumber) &&
               entry.name.size() > nameWithoutNumber.size() &&
               entry.name.find_first_not_of("0123456789", nameWithoutNumber.size()) == std::string::npos;
    };
    std::error_code error;
    for (const FolderEntry& entry : ListFolder(NativePath(parent.empty() ? ".\\" : parent), error)) {
        const String folder = parent + entry.name;
        if (isHiddenFolder(entry, discardedSuffix))
            DeleteInBackground(NativePath(folder), std::chrono::milliseconds(DontWait));
        if (isHiddenFolder(entry, inUseSuffix)) {
            const FolderLock folderLock(NativePath(folder));
            const bool isUnused = folderLock.IsHeld();   // otherwise another program would hold the lock
            if (isUnused)
                MoveToDiscarded(folder, DontWait);
        }
    }
}

// Renames the folder, which takes no time, and deletes it in the background. Waits up to `timeoutMs` for the deletion.
// Returns false if the folder can't be renamed.
bool ReceivingFolder::MoveToDiscarded(const String& folder, int timeoutMs) const
{
    const std::string nativePath = NativePath(folder);
    std::error_code notEmpty;
    const bool wasEmpty = std::filesystem::remove(nativePath, notEmpty);
    if (wasEmpty)
        return true;

    const std::string discardedPath = NativePath(FindFreeHiddenName(discardedSuffix));
    if (!RenameFile(nativePath, discardedPath))
        return false;
    if (!DeleteInBackground(discardedPath, std::chrono::milliseconds(timeoutMs)))
        Log("Received files are left for the next start to delete, in " + FromNativePath(discardedPath));
    return true;
}

String ReceivingFolder::FindFreeHiddenName(const char* suffix) const
{
    for (int number = 1;; ++number) {
        const String folder = parent + "." + name + suffix + String(number);
        if (!PathExists(NativePath(folder)))
            return folder;
    }
}

}
