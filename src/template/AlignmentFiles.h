#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <set>

namespace osmara {

// The files that tell how things lie: in the folder "Alignments" one for each scan, and in "Registrations" one for each
// that was laid on another. A drag of the mouse saves with every event, so texts wait in memory until WriteWaiting, and
// reading sees them before the file. So long no other file is read twice either. Made with std::make_shared.
class AlignmentFiles : public std::enable_shared_from_this<AlignmentFiles> {
public:
    ~AlignmentFiles() { WriteNow(); }

    String Read(const String& path) const;     // empty when there is none, or none that can be read
    bool IsUnread(const String& path) const;   // there is one
    // Earlier versions named a file by what the scan was called, and added some of its voxels' hash when another one
    // had that name already. These files are never written.
    String ReadOlder(const String& scanName, const String& scanHash) const;

    void Save(const String& path, const String& text);
    void KeepAside(const String& path);   // the file as it is now, when the next text takes its place
    void WriteWaiting();                  // in the background, at most every 200 ms; call it once a frame
    void WriteNow();
    void TellUnread();   // the user, once of each file that is there but could not be read

private:
    std::optional<String> TryRead(const String& path) const;   // nothing when it is there, but cannot be read
    bool MakeRoom(const String& path);                         // for a new text: what nobody has read is moved aside
    bool WriteAll();                                           // false when one was refused

    mutable Mutex lock;                       // guards all below
    std::map<String, String> waiting;         // texts by path
    mutable std::map<String, String> known;   // read while others wait
    mutable std::set<String> unread, untold;
    std::set<String> spared;   // to be moved aside like those that are unread
    int64_t nextWrite = 0;     // not before this time
    bool isPosted = false;

    Mutex writing;                             // one write at a time, and the texts in their order; taken before lock
    std::atomic<bool> isFailureTold = false;   // to the user, who is told once
};

}
