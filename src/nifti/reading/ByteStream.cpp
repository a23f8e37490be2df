#include "nifti/reading/ByteStream.h"

#include "platform/Files.h"

#include <zlib.h>

#include <algorithm>

namespace osmara {

ByteStream::ByteStream(const String& path, Compression compression, uint64_t start)
{
    const std::string realPath = NativePath(path);
    const auto size = SizeOfReadableFile(realPath);   // opening a pipe would wait for ever
    if (!size)
        throw UnusableFileError(path + " is missing, or no regular file that may be read");
    file.open(realPath, std::ios::binary);
    start = std::min(start, *size);
    file.seekg(std::streamoff(start));
    length = *size - start;
    if (compression == Plain)
        return;
    packedBytes.resize(1 << 16);
    unpacking = std::make_unique<z_stream>();
    constexpr int eitherHeader = 32;
    if (inflateInit2(unpacking.get(), MAX_WBITS + eitherHeader) != Z_OK)
        throw std::bad_alloc();
}

ByteStream::~ByteStream()
{
    if (unpacking)
        inflateEnd(unpacking.get());
}

uint64_t ByteStream::MaxBytes() const
{
    constexpr int bestPacking = 1032;
    return unpacking ? length * bestPacking : length;
}

size_t ByteStream::Read(char* destination, size_t count)
{
    return unpacking ? Unpack(destination, count) : size_t(file.read(destination, std::streamsize(count)).gcount());
}

size_t ByteStream::Unpack(char* destination, size_t count)
{
    z_stream& stream = *unpacking;
    stream.next_out = reinterpret_cast<Bytef*>(destination);
    stream.avail_out = uInt(count);
    while (stream.avail_out > 0) {
        if (stream.avail_in == 0) {
            stream.next_in = reinterpret_cast<Bytef*>(packedBytes.data());
            stream.avail_in = uInt(file.read(packedBytes.data(), std::streamsize(packedBytes.size())).gcount());
        }
        const int result = inflate(&stream, Z_NO_FLUSH);
        if (result == Z_STREAM_END) {   // another part may follow, or padding
            hasEndedOnce = true;
            inflateReset(&stream);
        } else if (result == Z_BUF_ERROR || (result != Z_OK && hasEndedOnce && stream.total_out == 0)) {
            break;
        } else if (result != Z_OK) {
            throw UnusableFileError("its packed data is damaged");
        }
    }
    return count - stream.avail_out;
}

bool ByteStream::Skip(uint64_t count)
{
    std::vector<char> skipped(std::min<uint64_t>(count, 1 << 18));
    for (size_t step; count > 0; count -= step) {
        step = std::min<uint64_t>(count, skipped.size());
        if (Read(skipped.data(), step) < step)
            return false;
    }
    return true;
}

}
