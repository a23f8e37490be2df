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

int File::Get(void* destination, uint32_t length)
{
    if (bytes.empty()) {
        LogError(141, "File::Get", "BufferNoData");
        return BufferNoData;
    }
    if (bytes.size() - cursor < length) {
        LogError(146, "File::Get", "BufferEndOfBuffer");
        return BufferEndOfBuffer;
    }
    if (length > 0)
        memcpy(destination, bytes.data() + cursor, length);
    cursor += length;
    return Ok;
}

int File::Put(const void* source, uint32_t length)
{
    if (bytes.size() - cursor < length) {
        try {
            bytes.resize(cursor + length);
        } catch (const std::exception&) {   // no memory, or more than a vector can hold
            LogError(164, "File::Put", "BufferOutOfMemory");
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

int File::Load(const String& path)
{
    Clear();
    const uint64_t size = SizeOfReadableFile(NativePath(path)).value_or(0);
    if (size == 0) {
        Log("BufferNoData");
        return BufferNoData;
    }
    try {
        bytes = ReadFileBytes(path);
    } catch (const std::exception&) {
        Log("BufferOutOfMemory");
        return BufferOutOfMemory;
    }
    if (bytes.empty()) {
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
