#include "platform/Memory.h"

#include <fstream>
#include <string>

#include <malloc.h>
#include <unistd.h>

namespace osmara {

uint64_t AvailableMemory()
{
    std::ifstream report("/proc/meminfo");
    std::string name, unit;
    for (uint64_t kilobytes; report >> name >> kilobytes; std::getline(report, unit))
        if (name == "MemAvailable:")
            return kilobytes * 1024;
    return uint64_t(sysconf(_SC_PHYS_PAGES)) * uint64_t(sysconf(_SC_PAGESIZE));
}

void ReturnFreeMemory()
{
    malloc_trim(0);
}

}
