#pragma once

#include <cstdint>

namespace osmara {

// Bytes that a program can still take without pushing others out of memory.
uint64_t AvailableMemory();

}
