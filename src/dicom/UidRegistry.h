#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"

#include <map>
#include <memory>

namespace osmara {

// Which UIDs are known to the program. Two records may share one; then the entry is gone with the first of them.
template <class Record>
class UidRegistry {
public:
    void Register(const String& uid, std::weak_ptr<Record> record)
    {
        MutexLock guard(lock);
        records[uid] = std::move(record);
    }

    void Unregister(const String& uid)
    {
        MutexLock guard(lock);
        records.erase(uid);
    }

    size_t Count() const
    {
        MutexLock guard(lock);
        return records.size();
    }

private:
    mutable Mutex lock;   // guards records
    std::map<String, std::weak_ptr<Record>> records;
};

}
