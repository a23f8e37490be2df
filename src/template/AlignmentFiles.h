#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"
#include "template/Alignment.h"

#include <map>
#include <memory>

namespace osmara {

// The alignment files in the folder "Alignments", one for each scan. A drag of the mouse saves with every event, so
// texts wait in memory until WriteWaiting, and reading sees them before the file. Made with std::make_shared.
class AlignmentFiles : public std::enable_shared_from_this<AlignmentFiles> {
public:
    ~AlignmentFiles() { WriteNow(); }

    // The file of the scan with that name and those voxels. Scans of one name have files of their own.
    String FindPath(const String& scanName, const String& scanHash);

    String Read(const String& path) const;   // empty when there is none
    void Save(const String& path, const String& text);
    // The same, keeping the file's other registered scans: they need not be in the scene.
    void Save(const String& path, Alignment alignment);
    void WriteWaiting();   // in the background, at most every 200 ms; call it once a frame
    void WriteNow();

private:
    mutable Mutex lock;                 // guards all below
    std::map<String, String> waiting;   // texts by path
    int64_t nextWrite = 0;              // not before this time
    bool isPosted = false;
    String knownName, knownHash, knownPath;   // the last answer of FindPath
    String registeredPath;                    // the file that was saved last, and the next are its entries
    std::vector<Alignment::Registered> registered;

    Mutex writing;   // one write at a time, and the texts in their order; taken before lock
};

}
