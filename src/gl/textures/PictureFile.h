#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace osmara {

// PNG, JPEG, BMP and TGA, told by their content. A few bytes can announce any size, so none above this one is decoded.
inline constexpr int64_t MostPicturePixels = 4096 * 4096;

struct DecodedPicture {
    int width = 0, height = 0;
    std::vector<uint8_t> rgba;   // the top row first
};

int64_t AnnouncedPixels(std::span<const uint8_t> file);   // 0 for what is none of these kinds
std::optional<DecodedPicture> DecodePicture(std::span<const uint8_t> file);

}
