#pragma once

#include <stdexcept>

namespace osmara {

// Reading pixels goes on only while this holds. Otherwise the reason comes out at the end, where the image is named.
inline void RequirePixels(bool isTrue, const char* otherwise)
{
    if (!isTrue)
        throw std::runtime_error(otherwise);
}

inline constexpr char TooFewPixels[] = "its pixel data is shorter than its header tells";
inline constexpr char FileHasChanged[] = "its file has changed since its folder was listed";

}
