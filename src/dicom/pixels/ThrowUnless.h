#pragma once

#include <stdexcept>

namespace osmara {

// Throws the reason why the pixels of an image cannot be read, unless the condition is true. The reason is later logged
// with the name of the image.
inline void ThrowUnless(bool isTrue, const char* otherwise)
{
    if (!isTrue)
        throw std::runtime_error(otherwise);
}

inline constexpr char TooFewPixels[] = "its pixel data is shorter than its header tells";
inline constexpr char FileHasChanged[] = "its file has changed since its folder was listed";

}
