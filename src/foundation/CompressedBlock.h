#pragma once

#include "foundation/String.h"

#include <cstdint>
#include <iosfwd>
#include <vector>

namespace osmara {

// A zlib stream behind its two sizes, as cached volumes and navigation scenes keep their bulk data: the compressed size
// (signed, 4 bytes), the uncompressed one (unsigned, 4 bytes), then the stream. What cannot be compressed or read
// leaves an empty block and a line in the log.
class CompressedBlock {
public:
    // Compresses; large data in parallel. A null pointer or no length gives the block of no data.
    CompressedBlock(const char* data, uint32_t length);
    // Reads and expands. Sizes that cannot be true set the stream's fail state, before any memory is taken.
    explicit CompressedBlock(std::istream& stream);

    // Only for a block made by compressing. False when it could not be compressed or not be written.
    bool Write(std::ostream& stream) const;

    std::vector<char> bytes;   // after compressing the zlib stream, after reading the expanded data

    uint32_t UncompressedSize() const { return uncompressedSize; }

private:
    int32_t compressedSize = -1;
    uint32_t uncompressedSize = 0;
};

// The same without sizes before the stream: the caller keeps them.
bool Deflate(const std::vector<char>& input, std::vector<char>& output);
bool Inflate(const std::vector<char>& input, std::vector<char>& output, uint32_t expectedLength);
// The output length is the room at first, then what was produced.
bool InflateBuffer(const char* input, int inputLength, char* output, int& outputLength);

void ReportZlibError(int status);

}
