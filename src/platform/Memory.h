#pragma once

#include <cstdint>

namespace osmara {

// Bytes that a program can still take without pushing others out of memory.
uint64_t AvailableMemory();

// Gives back to the system what was set free. Each thread that ever worked keeps some of it otherwise, which adds up.
void ReturnFreeMemory();

}
