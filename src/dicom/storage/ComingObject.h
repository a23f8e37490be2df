#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcxfer.h>

#include <list>
#include <string_view>

namespace osmara {

// One object on its way in, from its first byte until it is announced. A large one tells near its beginning which study
// it belongs to, long before it is there.
class ComingObject {
public:
    // All that are on their way, for other threads.
    class List {
    public:
        // When the last bytes came of any object of this study; 0 without one.
        int64_t LastBytesMs(const String& studyUid) const;

    private:
        friend ComingObject;
        mutable Mutex lock;   // guards objects, and what others see of them
        std::list<const ComingObject*> objects;
    };

    ComingObject(List& list, E_TransferSyntax syntax);
    ~ComingObject();
    ComingObject(const ComingObject&) = delete;
    ComingObject& operator=(const ComingObject&) = delete;

    void Advance(std::string_view soFar);
    void Complete(const String& study);   // what is left is to write it, which is no pause either

    const E_TransferSyntax syntax;

private:
    List& list;
    size_t countedBytes = 0, readBytes = 0;

    String studyUid;   // "" as long as it is not known
    int64_t lastBytesMs = 0;
    bool isComplete = false;
};

}
