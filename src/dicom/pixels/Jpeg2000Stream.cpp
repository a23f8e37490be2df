#include "dicom/pixels/Jpeg2000Stream.h"

#include "dicom/pixels/ThrowUnless.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace osmara {

namespace {

using Bytes = std::span<const uint8_t>;

// Throws if the stream ends before.
size_t ReadBigEndian(Bytes stream, size_t position, size_t byteCount)
{
    ThrowUnless(position + byteCount <= stream.size(), "its JPEG 2000 stream ends in its header");
    size_t number = 0;
    for (const uint8_t byte : stream.subspan(position, byteCount))
        number = number << 8 | byte;
    return number;
}

// --- Code blocks, into which the picture is divided for compression

// A picture is stored at several resolutions, each twice as wide and high as the one before. Each resolution has its
// own code blocks, which are never larger than one of its precincts. All sizes are exponents of 2.
struct CodingStyle {
    static constexpr size_t MaxLevels = 32;
    struct Precinct {
        int log2Width = 15, log2Height = 15;   // the largest possible size
    };

    size_t levels = 0;   // the number of resolutions above the lowest
    int log2BlockWidth = 0, log2BlockHeight = 0;
    std::array<Precinct, MaxLevels + 1> precincts;   // of each resolution, the lowest first
};

// Reads the style from `position` on: the number of levels, the width and height of the blocks, two bytes that don't
// matter here, and, if `hasPrecincts`, the precinct size of each resolution. Otherwise precincts have the largest size.
CodingStyle ReadCodingStyle(Bytes stream, size_t position, bool hasPrecincts)
{
    const auto byteAt = [&](size_t offset) { return ReadBigEndian(stream, position + offset, 1); };
    CodingStyle style;
    style.levels = std::min(byteAt(0), CodingStyle::MaxLevels);
    style.log2BlockWidth = int(byteAt(1) & 15) + 2;   // a width of 4 is stored as 0
    style.log2BlockHeight = int(byteAt(2) & 15) + 2;
    for (size_t resolution = 0; hasPrecincts && resolution <= style.levels; ++resolution) {
        const auto precinct = int(byteAt(5 + resolution));
        style.precincts[resolution] = {precinct & 15, precinct >> 4};   // width and height, with four bits each
    }
    return style;
}

// Returns how many blocks lie side by side along the picture, if each covers 2^log2PixelsPerBlock of its pixels.
double CountBlocksAlong(double picturePixels, int log2PixelsPerBlock)
{
    return std::ceil(std::ldexp(picturePixels, -log2PixelsPerBlock));
}

// Returns into how many code blocks one resolution of the picture is divided: the decoder needs memory for each block.
// `columns` and `rows` are those of the whole picture. All other sizes are powers of two, and stored as their
// exponents.
double CountCodeBlocks(const CodingStyle& style, size_t resolution, double columns, double rows)
{
    // The lowest resolution is stored as a small picture. Each higher one adds its details in three pictures, called
    // bands, which are half as wide and high as itself. So a block of these covers twice its own width and height.
    const bool isLowest = resolution == 0;
    const int bands = isLowest ? 1 : 3;
    const int log2BandReduction = isLowest ? 0 : 1;
    const auto [log2PrecinctWidth, log2PrecinctHeight] = style.precincts[resolution];   // no block may be larger
    const int log2CoveredWidth = std::min(style.log2BlockWidth + log2BandReduction, log2PrecinctWidth);
    const int log2CoveredHeight = std::min(style.log2BlockHeight + log2BandReduction, log2PrecinctHeight);

    const int log2Reduction = int(style.levels - resolution);   // from the whole picture to this resolution
    return bands * CountBlocksAlong(columns, log2Reduction + log2CoveredWidth) *
           CountBlocksAlong(rows, log2Reduction + log2CoveredHeight);
}

// Throws if the decoder would need too much memory for the blocks.
void CheckCodeBlockCount(const CodingStyle& style, double columns, double rows)
{
    constexpr double alwaysAcceptedBlocks = 4096;
    constexpr double minPixelsPerBlock = 32;   // each block takes half a kilobyte of memory
    double blocks = 0;
    for (size_t resolution = 0; resolution <= style.levels; ++resolution)
        blocks += CountCodeBlocks(style, resolution, columns, rows);
    const double maxBlocks = std::max(alwaysAcceptedBlocks, columns * rows / minPixelsPerBlock);
    ThrowUnless(blocks <= maxBlocks, "its JPEG 2000 stream has too many blocks");
}

// --- The segments of a stream: a marker of two bytes, the length of what follows, and the content

constexpr size_t MarkerBytes = 2;

enum StreamMarker : size_t {
    CodingStyleOfAll = 0xFF52,      // for all samples of a pixel
    CodingStyleOfSample = 0xFF53,   // for one of them, such as red
    TileHeader = 0xFF90,
    TileData = 0xFF93,
    EndOfStream = 0xFFD9
};

// Reads the coding style, which contains the size of the code blocks, from the segment at this position. The segment is
// for all samples of a pixel, or for one of them.
CodingStyle ReadCodingStyleSegment(Bytes stream, size_t segment)
{
    struct Offsets {
        size_t flags, style;
    };
    constexpr Offsets ofAll{4, 9};      // marker, length, flags, 4 bytes that don't matter here, style
    constexpr Offsets ofSample{5, 6};   // marker, length, number of the sample, flags, style
    const bool isOfAll = ReadBigEndian(stream, segment, MarkerBytes) == CodingStyleOfAll;
    const Offsets offsets = isOfAll ? ofAll : ofSample;
    const bool hasPrecincts = ReadBigEndian(stream, segment + offsets.flags, 1) & 1;
    return ReadCodingStyle(stream, segment + offsets.style, hasPrecincts);
}

// A tile's header contains the number of bytes from there to the next tile; 0 if it is the last tile.
size_t FindNextTile(Bytes stream, size_t tileHeader)
{
    constexpr size_t byteCountOffset = 6;   // after the marker, the segment's length and the tile's number
    const size_t tileBytes = ReadBigEndian(stream, tileHeader + byteCountOffset, 4);
    return tileBytes > 0 ? tileHeader + tileBytes : stream.size();
}

// Returns the length of a segment without its marker.
size_t ReadSegmentLength(Bytes stream, size_t segment)
{
    constexpr size_t firstMarker = 0xFF00;   // the library would mistake a length from here on for a marker
    const size_t length = ReadBigEndian(stream, segment + MarkerBytes, 2);
    ThrowUnless(length < firstMarker, "its JPEG 2000 stream is damaged");
    return length;
}

// Throws if a coding style in the stream makes so many code blocks that the decoder would need too much memory. The
// main header contains one style, but each tile may define its own.
void CheckCodingStyles(Bytes stream, double columns, double rows)
{
    size_t endOfTile = 0;           // of the latest tile whose header was read
    size_t segment = MarkerBytes;   // the stream begins with a marker that has no content
    while (segment + MarkerBytes < stream.size()) {
        const size_t marker = ReadBigEndian(stream, segment, MarkerBytes);
        if (marker == EndOfStream)
            return;
        if (marker == TileData) {   // the compressed pixels, which fill the rest of the tile
            // Always continues behind the marker, even if a damaged tile claims to end before it.
            segment = std::max(endOfTile, segment + MarkerBytes);
            continue;
        }

        const size_t length = ReadSegmentLength(stream, segment);
        if (marker == TileHeader)
            endOfTile = FindNextTile(stream, segment);
        if (marker == CodingStyleOfAll || marker == CodingStyleOfSample)
            CheckCodeBlockCount(ReadCodingStyleSegment(stream, segment), columns, rows);
        segment += MarkerBytes + length;
    }
}

// --- The size of the picture

// Where the numbers of the first segment are, from the beginning of the stream. Each has 4 bytes, the last one 2.
struct SizePosition {
    static constexpr size_t Right = 8, Bottom = 12, Left = 16, Top = 20, TileWidth = 24, TileHeight = 28, Samples = 40;
};

// Throws unless the stream has the size that the dataset declares.
void CheckPictureSize(Bytes stream, size_t columns, size_t rows, size_t samples)
{
    const auto readUint32 = [&](size_t position) { return ReadBigEndian(stream, position, 4); };
    const size_t right = readUint32(SizePosition::Right), bottom = readUint32(SizePosition::Bottom);
    const size_t left = readUint32(SizePosition::Left), top = readUint32(SizePosition::Top);
    const bool hasDeclaredSize =
        right == left + columns && bottom == top + rows && ReadBigEndian(stream, SizePosition::Samples, 2) == samples;
    ThrowUnless(hasDeclaredSize, "its JPEG 2000 stream has another size than its header tells");
}

// Throws if the picture is divided into so many tiles that the decoder would need too much memory.
void CheckTileCount(Bytes stream)
{
    constexpr size_t maxTiles = 4096;
    const auto readUint32 = [&](size_t position) { return ReadBigEndian(stream, position, 4); };
    const size_t right = readUint32(SizePosition::Right), bottom = readUint32(SizePosition::Bottom);
    const size_t tileWidth = readUint32(SizePosition::TileWidth), tileHeight = readUint32(SizePosition::TileHeight);
    const bool hasFewTiles =
        tileWidth > 0 && tileHeight > 0 && (right / tileWidth + 1) * (bottom / tileHeight + 1) <= maxTiles;
    ThrowUnless(hasFewTiles, "its JPEG 2000 stream has too many tiles");
}

}

// Finds the stream, and throws if one of the checks fails. If there is no stream, the first check finds it too short.
Bytes FindJpeg2000Stream(Bytes compressedFrame, size_t columns, size_t rows, size_t samples)
{
    constexpr std::array<uint8_t, 4> beginning{0xFF, 0x4F, 0xFF, 0x51};   // the markers of the stream and of its size
    const Bytes stream(std::ranges::search(compressedFrame, beginning).begin(), compressedFrame.end());
    CheckPictureSize(stream, columns, rows, samples);
    CheckTileCount(stream);
    CheckCodingStyles(stream, double(columns), double(rows));
    return stream;
}

}
