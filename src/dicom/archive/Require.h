#pragma once

#include <cerrno>
#include <string>
#include <system_error>

namespace osmara {

// Archiving goes on only when each step is done. Otherwise the system's reason comes out at the end.
inline void Require(bool isDone, const std::string& what)
{
    if (!isDone)
        throw std::system_error(errno, std::generic_category(), what);
}

}
