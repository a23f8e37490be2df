#pragma once

#include <cstdint>
#include <memory>

namespace osmara {

// Bytes that a program can still take without pushing others out of memory.
uint64_t AvailableMemory();

// Gives back to the system what was set free. Each thread that ever worked keeps some of it otherwise, which adds up.
void ReturnFreeMemory();

// Lets each thread keep a few megabytes of what it sets free, for its next use. One that makes and drops a picture
// after the other spends most of its time on fetching fresh pages otherwise.
void KeepSomeFreeMemory();

// Has pages that nobody has written to yet ready for it. Several threads get theirs faster than one.
void FetchPages(void* begin, size_t bytes);

// Memory straight from the system, which is taken only as it is written and is back there as soon as it is let go. What
// many threads have allocated in the usual way stays with them, up to 64 MB each. Throws std::bad_alloc.
std::shared_ptr<void> AllocatePages(size_t bytes);

}
