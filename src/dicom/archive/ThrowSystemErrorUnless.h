#pragma once

#include <cerrno>
#include <string>
#include <system_error>

namespace osmara {

// Throws the system's error, with a description, if a step of the archiving has failed.
inline void ThrowSystemErrorUnless(bool isDone, const std::string& what)
{
    if (!isDone)
        throw std::system_error(errno, std::generic_category(), what);
}

}
