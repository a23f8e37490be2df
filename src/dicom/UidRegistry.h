#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"

#include <map>

namespace osmara {

// Which UIDs the records of one kind have. Several may share one, as when a folder holds what was also received: it is
// known until the last of them goes.
class UidRegistry {
public:
    void Register(const String& uid)
    {
        MutexLock guard(lock);
        ++recordCounts[uid];
    }

    void Unregister(const String& uid)
    {
        MutexLock guard(lock);
        if (const auto found = recordCounts.find(uid); found != recordCounts.end() && --found->second == 0)
            recordCounts.erase(found);
    }

    size_t Count() const
    {
        MutexLock guard(lock);
        return recordCounts.size();
    }

private:
    mutable Mutex lock;   // guards recordCounts
    std::map<String, size_t> recordCounts;
};

}
