#include "nifti/reading/ByteStream.h"

#include "platform/Files.h"

#include <zlib.h>

#include <algorithm>

namespace osmara {

// Throws if there is no regular file that may be read.
ByteStream::ByteStream(const String& path, Compression compression, uint64_t start)
{
    const std::string nativePath = NativePath(path);
    const auto fileBytes = SizeOfReadableFile(nativePath);   // opening a pipe would wait for ever
    if (!fileBytes)
        throw UnusableFileError(path + " is missing, or no regular file that may be read");
    file.open(nativePath, std::ios::binary);
    const uint64_t existingStart = std::min(start, *fileBytes);
    file.seekg(std::streamoff(existingStart));
    storedBytes = *fileBytes - existingStart;
    if (compression == Plain)
        return;

    inputBuffer.resize(1 << 16);
    decompression = std::make_unique<z_stream>();
    constexpr int detectGzipOrZlib = 32;
    if (inflateInit2(decompression.get(), MAX_WBITS + detectGzipOrZlib) != Z_OK)
        throw std::bad_alloc();
}

ByteStream::~ByteStream()
{
    if (decompression)
        inflateEnd(decompression.get());
}

uint64_t ByteStream::MaxBytes() const
{
    constexpr int maxCompressionRatio = 1032;   // of zlib
    return decompression ? storedBytes * maxCompressionRatio : storedBytes;
}

size_t ByteStream::Read(char* destination, size_t count)
{
    if (decompression)
        return Decompress(destination, count);
    file.read(destination, std::streamsize(count));
    return size_t(file.gcount());
}

// A file may consist of several compressed streams, whose contents belong together. Padding may follow them.
size_t ByteStream::Decompress(char* destination, size_t count)
{
    z_stream& stream = *decompression;
    stream.next_out = reinterpret_cast<Bytef*>(destination);
    stream.avail_out = uInt(count);
    while (stream.avail_out > 0) {
        if (stream.avail_in == 0) {
            file.read(inputBuffer.data(), std::streamsize(inputBuffer.size()));
            stream.next_in = reinterpret_cast<Bytef*>(inputBuffer.data());
            stream.avail_in = uInt(file.gcount());
        }

        const int result = inflate(&stream, Z_NO_FLUSH);
        if (result == Z_OK)
            continue;
        if (result == Z_STREAM_END) {
            hasWholeStream = true;
            inflateReset(&stream);   // for the next stream, if there is one
            continue;
        }
        const bool isEndOfFile = result == Z_BUF_ERROR;
        const bool isPadding = hasWholeStream && stream.total_out == 0;
        if (!isEndOfFile && !isPadding)
            throw UnusableFileError("its packed data is damaged");
        break;
    }
    return count - stream.avail_out;
}

bool ByteStream::Skip(uint64_t count)
{
    std::vector<char> skippedBytes(std::min<uint64_t>(count, 1 << 18));
    while (count > 0) {
        const size_t step = std::min<uint64_t>(count, skippedBytes.size());
        if (Read(skippedBytes.data(), step) < step)
            return false;
        count -= step;
    }
    return true;
}

}
