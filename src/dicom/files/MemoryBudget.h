#pragma once

#include "platform/Memory.h"

#include <atomic>
#include <utility>

namespace osmara {

// Limits the memory for incoming data of unknown size. All such data together may take a third of the available memory.
// The second third is for what is made of the data, and the last one for the rest of the program.
class MemoryBudget {
public:
    MemoryBudget() = default;
    ~MemoryBudget() { ReleaseClaim(); }
    MemoryBudget(const MemoryBudget&) = delete;
    MemoryBudget& operator=(const MemoryBudget&) = delete;

    // Returns false as soon as there is no room for so many more bytes, and always after that. The caller must then
    // free what it has received so far.
    bool Add(uint64_t bytes)
    {
        // Asks the system only once for each megabyte: asking takes longer than reading a small file.
        constexpr uint64_t megabyte = 1 << 20;
        usedBytes += bytes;
        if (!hasRoom || usedBytes <= claimedBytes + megabyte)
            return hasRoom;
        claimedByAll += usedBytes - claimedBytes;
        claimedBytes = usedBytes;
        // This data is no longer available, so half of what is left is a third of the whole.
        hasRoom = 2 * claimedByAll <= AvailableMemory();
        if (!hasRoom)
            ReleaseClaim();
        return hasRoom;
    }
    bool HasRoom() const { return hasRoom; }

private:
    void ReleaseClaim() { claimedByAll -= std::exchange(claimedBytes, 0); }

    static inline std::atomic<uint64_t> claimedByAll{0};   // the sum of claimedBytes of all budgets
    uint64_t usedBytes = 0;
    uint64_t claimedBytes = 0;   // usedBytes when the system was last asked
    bool hasRoom = true;
};

}
