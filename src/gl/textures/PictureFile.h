#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace osmara {

// Pictures with more pixels are not decoded: the header of a tiny file can claim any size.
inline constexpr int64_t MaxPicturePixels = 4096 * 4096;

struct DecodedPicture {
    int width = 0, height = 0;
    std::vector<uint8_t> rgba;   // the top row first
};

// These read PNG, JPEG, BMP and TGA files, and recognise them by their content.
int64_t PixelCountInHeader(std::span<const uint8_t> file);   // according to its header; 0 if it can't be decoded
std::optional<DecodedPicture> DecodePicture(std::span<const uint8_t> file);

}
