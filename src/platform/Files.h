#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace osmara {

// Inside the program paths are texts with backslashes. NativePath makes a real path of one: where the path does not
// exist as it stands, each element is matched exactly, then without regard to case; from the first element that is not
// there on, the rest stays as given, so that new files and folders can be made.
std::string NativePath(const std::string& path);
std::string FromNativePath(const std::string& path);   // only the separator changes

// The functions below take and give real paths.

std::string CurrentDirectory();   // without a trailing separator, except for the root
bool SetCurrentDirectory(const std::string& folder);
std::string ProgramFolder();   // where the running executable lies

struct FolderEntry {
    std::string name;
    uint64_t size = 0;   // 0 for a folder
    bool isFolder = false;
    bool isHidden = false;
};
// Sorted by name without regard to case, "." and ".." left out. Links are followed; one that leads back to a folder
// on the way here, or above one, is left out: else a walk would not end. A missing folder is an empty one; one that
// cannot be listed whole throws a std::system_error, since whoever took it for empty would write over it.
std::vector<FolderEntry> ListFolder(const std::string& folder);

bool MakeFolders(const std::string& folder);
// Deletes a file or a folder with everything below it; links are deleted, never what they point to. Refuses the root,
// the current folder, the program's folder and whatever lies above them. A missing folder is no error.
bool DeleteTree(const std::string& folder);

// Whatever it is, readable or not. Throws a std::system_error when the system cannot tell.
bool PathExists(const std::string& path);

// The size of a regular file that may be read; nothing for folders, pipes and missing files. Never blocks.
std::optional<uint64_t> ReadableFileSize(const std::string& path);

// Tells without reading it whether a file is still the one that it was. Equal where there is none.
struct FileStamp {
    uint64_t number = 0, size = 0;
    int64_t nanoseconds = 0;   // when it was written

    bool operator==(const FileStamp&) const = default;
};
FileStamp GetFileStamp(const std::string& path);

bool AppendToFile(const std::string& path, std::string_view text);

// Both return when what was written would outlast a power cut.
bool FlushToDisk(const std::string& path);         // a file's bytes, or the names in a folder
bool FlushTreeToDisk(const std::string& folder);   // everything below it, in one go

// The three steps of replacing a file as a whole. Links are followed to the file they name.
std::string ReplacementTarget(const std::string& path);
// A hidden name beside the target that nobody else uses; the target itself where it is no regular file (a device, a
// pipe), which must be written directly.
std::string ReplacementName(const std::string& target);
// Deletes everything in the folder that has such a name: what a program that was killed has left there. Whoever may be
// writing there must hold the folder's lock, and so must the caller.
void DeleteLeftReplacements(const std::string& folder);
bool RenameFile(const std::string& from, const std::string& to);   // keeps the rights of the file that it replaces
bool IsWriteProtected(const std::string& path);                    // false for a file that is not there
bool RemoveFile(const std::string& path);

}
