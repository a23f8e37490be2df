#pragma once

#include <functional>
#include <string>

namespace osmara {

// Keeps a folder from other processes that ask for the same one, until it goes or its process ends. The lock stays with
// the folder when that gets another name. On a network share, other computers do not see it.
class FolderLock {
public:
    // Takes a real path. While somebody else holds the lock, it asks now and then whether to give up.
    explicit FolderLock(
        const std::string& folder, const std::function<bool()>& givesUp = [] { return true; });
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

    bool IsHeld() const { return isHeld; }
    bool IsOn(const std::string& folder) const;   // held, and this path still leads to the locked folder

private:
    const int descriptor;
    bool isHeld = false;
};

}
