#pragma once

#include <fstream>
#include <string>

namespace osmara {

// What the system says of this process: "VmRSS:  1234 kB".
inline double StatusBytes(const std::string& key)
{
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word && word != key;) {
    }
    double kilobytes = 0;
    status >> kilobytes;
    return kilobytes * 1024;
}

inline double ResidentBytes()
{
    return StatusBytes("VmRSS:");
}

inline double PeakBytes()
{
    return StatusBytes("VmHWM:");
}

}
