#include "dicom/pixels/Jpeg2000Stream.h"

#include "dicom/pixels/ThrowUnless.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace osmara {

namespace {

using Bytes = std::span<const uint8_t>;

size_t ReadBigEndian(Bytes stream, size_t position, size_t byteCount)
{
    ThrowUnless(position + byteCount <= stream.size(), "its JPEG 2000 stream ends in its header");
    size_t number = 0;
    for (const uint8_t byte : stream.subspan(position, byteCount))
        number = number << 8 | byte;
    return number;
}

// Counts the code blocks into which a coding style divides the picture. The picture is stored at several resolutions,
// each twice as wide and high as the one before. Each has its own blocks, which are never larger than a precinct.
//
// The style is read from `levelsPosition` on: the number of resolutions above the lowest, the width and height of the
// blocks, two bytes that don't matter here, and for each resolution the size of its precincts.
double CountCodeBlocks(Bytes stream, size_t levelsPosition, bool hasPrecincts, double columns, double rows)
{
    const auto byteAt = [&](size_t offset) { return ReadBigEndian(stream, levelsPosition + offset, 1); };
    constexpr size_t maxLevels = 32;
    const size_t levels = std::min(byteAt(0), maxLevels);
    // All sizes are stored as exponents of 2: a precinct of 64 pixels as 6, but a block of 64 pixels as 4.
    const int log2BlockWidth = int(byteAt(1) & 15) + 2;
    const int log2BlockHeight = int(byteAt(2) & 15) + 2;

    double blocks = 0;
    for (size_t resolution = 0; resolution <= levels; ++resolution) {
        constexpr int unlimited = 0xFF;
        const int precinct = hasPrecincts ? int(byteAt(5 + resolution)) : unlimited;
        const int log2PrecinctWidth = precinct & 15, log2PrecinctHeight = precinct >> 4;

        // The lowest resolution is a single band. Each higher one has three bands, half as wide and high as itself, so
        // that a block of a band covers twice its own width and height.
        const bool isLowest = resolution == 0;
        const int bands = isLowest ? 1 : 3;
        const int log2BandReduction = isLowest ? 0 : 1;
        const int log2Reduction = int(levels - resolution);   // from the whole picture to this resolution
        const auto countAlongAxis = [&](double pixels, int log2Block, int log2Precinct) {
            const int log2Covered = std::min(log2Block + log2BandReduction, log2Precinct);
            return std::ceil(std::ldexp(pixels, -log2Reduction - log2Covered));
        };
        blocks += bands * countAlongAxis(columns, log2BlockWidth, log2PrecinctWidth) *
                  countAlongAxis(rows, log2BlockHeight, log2PrecinctHeight);
    }
    return blocks;
}

// Throws if the decoder would need too much memory for code blocks. The main header contains a coding style, but each
// tile may define its own.
void CheckCodeBlockCount(Bytes stream, double columns, double rows)
{
    enum Marker : size_t {
        CodingStyle = 0xFF52,
        CodingStyleOfSample = 0xFF53,
        TileHeader = 0xFF90,
        TileData = 0xFF93,
        EndOfStream = 0xFFD9
    };
    const double maxBlocks = std::max(4096.0, columns * rows / 32);   // each block takes half a kilobyte of memory
    size_t nextTile = 0;
    for (size_t segment = 2; segment + 2 < stream.size() && ReadBigEndian(stream, segment, 2) != EndOfStream;) {
        const size_t marker = ReadBigEndian(stream, segment, 2);
        if (marker == TileData) {   // compressed pixels, which have no length of their own
            segment = std::max(nextTile, segment + 2);
            continue;
        }

        const size_t length = ReadBigEndian(stream, segment + 2, 2);
        // The library would mistake a larger length for a marker.
        ThrowUnless(length < 0xFF00, "its JPEG 2000 stream is damaged");
        if (marker == TileHeader) {
            const size_t tileBytes = ReadBigEndian(stream, segment + 6, 4);
            nextTile = tileBytes > 0 ? segment + tileBytes : stream.size();   // 0 means all that follows
        } else if (marker == CodingStyle || marker == CodingStyleOfSample) {
            const bool isForAllSamples = marker == CodingStyle;
            const size_t flagsPosition = segment + (isForAllSamples ? 4 : 5);
            const size_t levelsPosition = segment + (isForAllSamples ? 9 : 6);
            const bool hasPrecincts = ReadBigEndian(stream, flagsPosition, 1) & 1;
            ThrowUnless(CountCodeBlocks(stream, levelsPosition, hasPrecincts, columns, rows) <= maxBlocks,
                        "its JPEG 2000 stream has too many blocks");
        }
        segment += 2 + length;
    }
}

}

Bytes FindJpeg2000Stream(Bytes compressedFrame, size_t columns, size_t rows, size_t samples)
{
    constexpr std::array<uint8_t, 4> beginning{0xFF, 0x4F, 0xFF, 0x51};   // the markers of the stream and of its size
    const Bytes stream(std::ranges::search(compressedFrame, beginning).begin(), compressedFrame.end());

    const auto readUint32 = [&](size_t position) { return ReadBigEndian(stream, position, 4); };
    const size_t right = readUint32(8), bottom = readUint32(12), left = readUint32(16), top = readUint32(20);
    const bool hasDeclaredSize =
        right - left == columns && bottom - top == rows && ReadBigEndian(stream, 40, 2) == samples;
    ThrowUnless(hasDeclaredSize, "its JPEG 2000 stream has another size than its header tells");

    constexpr size_t maxTiles = 4096;
    const size_t tileWidth = readUint32(24), tileHeight = readUint32(28);
    const bool hasFewTiles =
        tileWidth > 0 && tileHeight > 0 && (right / tileWidth + 1) * (bottom / tileHeight + 1) <= maxTiles;
    ThrowUnless(hasFewTiles, "its JPEG 2000 stream has too many tiles");

    CheckCodeBlockCount(stream, double(columns), double(rows));
    return stream;
}

}
