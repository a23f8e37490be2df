#pragma once

#include <string>

namespace osmara {

// Keeps other processes that ask for the same folder waiting, until it goes or its process ends. Does nothing where the
// folder is missing or its file system has no locks.
class FolderLock {
public:
    explicit FolderLock(const std::string& folder);   // a real path
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

private:
    const int descriptor;
};

}
