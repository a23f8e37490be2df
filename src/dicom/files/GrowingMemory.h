#pragma once

#include "platform/Memory.h"

#include <atomic>
#include <utility>

namespace osmara {

// For what comes in without telling how much it will be. All of it together may take a third of the memory that is
// left: a second third goes to what is made of it, and the last one stays for the rest of the program.
class GrowingMemory {
public:
    GrowingMemory() = default;
    ~GrowingMemory() { GiveBack(); }
    GrowingMemory(const GrowingMemory&) = delete;
    GrowingMemory& operator=(const GrowingMemory&) = delete;

    // False from the moment on when there is no room for so many bytes more. What came before is then to be let go.
    bool Add(uint64_t bytes)
    {
        constexpr uint64_t step = 1 << 20;   // asking the system takes longer than reading a small file
        used += bytes;
        if (!hasRoom || used <= claimed + step)
            return hasRoom;
        all += used - claimed;
        claimed = used;
        hasRoom = 2 * all <= AvailableMemory();
        if (!hasRoom)
            GiveBack();
        return hasRoom;
    }
    bool HasRoom() const { return hasRoom; }

private:
    void GiveBack() { all -= std::exchange(claimed, 0); }

    static inline std::atomic<uint64_t> all{0};
    uint64_t used = 0, claimed = 0;
    bool hasRoom = true;
};

}
