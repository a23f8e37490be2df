#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"
#include "platform/FolderLock.h"

#include <memory>
#include <vector>

namespace osmara {

// Where received files lie. Several programs may be told the same folder: the first holds a lock on it, and the others
// make a hidden one beside it. What lies there without a lock was left behind, and goes. To go, a folder gets another
// name, which takes no longer for a hundred thousand files than for one; a process of its own then deletes them.
class ReceivingFolder {
public:
    // Nothing is touched yet.
    explicit ReceivingFolder(const String& wanted);

    bool Take();      // an empty folder; false when none can be had
    String Path();    // once taken: with a backslash at the end. Made anew if it has gone, or throws
    void Discard();   // with everything that was received

private:
    bool TakeFolder(const String& folder);
    void DeleteLeftovers() const;
    bool SetAside(const String& folder, int patienceMs) const;
    String FreeName(const char* kind) const;

    const String parent, name;   // of the wanted folder; the parent ends with a backslash, or is empty

    struct Taken {
        String path;
        std::unique_ptr<FolderLock> hold;
    };
    Mutex lock;                 // guards taken
    std::vector<Taken> taken;   // The last is in use. Those before seemed to have gone: should a look have failed, what
                                // they hold is still locked.
};

}
