#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace osmara {

// The JPEG 2000 stream among a frame's bytes: some writers put it into the boxes of a file. Throws where it has another
// size than its dataset tells, or cuts the picture into so many pieces that the library would run out of memory: it
// makes room for all that a header claims.
std::span<const uint8_t> FindJpeg2000Stream(std::span<const uint8_t> packed, size_t columns, size_t rows,
                                            size_t samples);

}
