#include "foundation/File.h"

#include "foundation/FileReplacement.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"

#include <cstring>
#include <new>
#include <stdexcept>

namespace osmara {

void File::Clear()
{
    bytes.clear();
    cursor = 0;
}

// The log identifies each error of this class by a number, which must not change.
constexpr int noDataError = 141, endOfBufferError = 146, outOfMemoryError = 164;

// Copies the next bytes and moves the cursor behind them. Does neither if fewer bytes are left.
int File::Get(void* destination, uint32_t length)
{
    if (bytes.empty()) {
        LogError(noDataError, "File::Get", "BufferNoData");
        return BufferNoData;
    }
    const size_t remaining = bytes.size() - cursor;
    if (remaining < length) {
        LogError(endOfBufferError, "File::Get", "BufferEndOfBuffer");
        return BufferEndOfBuffer;
    }
    if (length > 0)
        memcpy(destination, bytes.data() + cursor, length);
    cursor += length;
    return Ok;
}

// Writes the bytes at the cursor, over those that are there, and moves it behind them. Grows the buffer if necessary.
int File::Put(const void* source, uint32_t length)
{
    const size_t remaining = bytes.size() - cursor;
    if (remaining < length) {
        try {
            bytes.resize(cursor + length);
        } catch (const std::exception&) {   // no memory, or more than a vector can hold
            LogError(outOfMemoryError, "File::Put", "BufferOutOfMemory");
            return BufferOutOfMemory;
        }
    }
    if (length > 0)
        memcpy(bytes.data() + cursor, source, length);
    cursor += length;
    return Ok;
}

int File::Read(char* destination, int length)
{
    if (length < 0)
        return bytes.empty() ? BufferNoData : BufferEndOfBuffer;
    return Get(destination, length);
}

int File::Write(const char* source, int length)
{
    return length < 0 ? BufferOutOfMemory : Put(source, length);
}

// Replaces the buffer by the whole file, with the cursor at its beginning. If that fails, the buffer is empty.
int File::Load(const String& path)
{
    Clear();
    const uint64_t size = SizeOfReadableFile(NativePath(path)).value_or(0);
    if (size == 0) {   // also if there is no such file, or it can't be read
        Log("BufferNoData");
        return BufferNoData;
    }
    try {
        bytes = ReadFileBytes(path);
    } catch (const std::exception&) {
        Log("BufferOutOfMemory");
        return BufferOutOfMemory;
    }
    if (bytes.empty()) {   // the file could not be read after all
        Log("BufferFileOpenFailed");
        return BufferFileOpenFailed;
    }
    return Ok;
}

int File::Save(const String& path)
{
    const std::string_view contents(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return ReplaceFile(path, contents) ? Ok : BufferFileOpenFailed;
}

}
