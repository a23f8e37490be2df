#pragma once

#include "foundation/Color.h"
#include "foundation/DataFileKeys.h"
#include "foundation/String.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Poco {
class BinaryReader;
}

namespace osmara {

// The data files that carry template and knowledge: enciphered, compressed, and inside a byte-order mark and raw
// little-endian values without separators.
//
//     EncryptedFileReader file(path, MakeDataFileKey(dataFileTexts.elements));
//     uint32_t count = 0;
//     ReadUInt32(file.Reader(), count);
//     …
//     file.Verify();
//
// The constructor, the value readers and Verify throw Poco::Exception for a file that cannot be opened, for a wrong key
// and for damage. Damage may show only behind values that look good: publish nothing before Verify.
class EncryptedFileReader {
public:
    EncryptedFileReader(const String& path, const String& cipherName, const String& passPhrase, const String& salt);
    EncryptedFileReader(const String& path, const DataFileKey& key)
        : EncryptedFileReader(path, "aes-256-cbc", key.passPhrase, key.salt)
    {
    }
    ~EncryptedFileReader();

    Poco::BinaryReader& Reader();
    // Reads on to the end of the content, where the checksum stands. Content that ends early is no damage.
    void Verify();

private:
    struct Chain;
    std::unique_ptr<Chain> chain;
};

// Behind the end of the content a target keeps its value: set counts to 0 before they are read.
void ReadUInt32(Poco::BinaryReader& reader, uint32_t& value);
void ReadUInt64(Poco::BinaryReader& reader, uint64_t& value);
void ReadByte(Poco::BinaryReader& reader, uint8_t& value);
void ReadColor(Poco::BinaryReader& reader, Color& color);
// A text that was read ends with one NUL inside its length; WithoutEnd cuts that off.
void ReadString(Poco::BinaryReader& reader, String& text);
void ReadStdString(Poco::BinaryReader& reader, std::string& text);
String WithoutEnd(const String& text);

// Makes such a file. Only Close puts it in its place; without it, or when something failed, an older file stays.
class EncryptedFileWriter {
public:
    EncryptedFileWriter(const String& path, const String& cipherName, const String& passPhrase, const String& salt);
    EncryptedFileWriter(const String& path, const DataFileKey& key)
        : EncryptedFileWriter(path, "aes-256-cbc", key.passPhrase, key.salt)
    {
    }
    ~EncryptedFileWriter();

    void WriteUInt32(uint32_t value);
    void WriteUInt64(uint64_t value);
    void WriteByte(uint8_t value);
    void WriteColor(const Color& color);
    void WriteString(const std::string& text);   // without the NUL that a text read from such a file ends with

    bool Close();   // false when any of it could not be written

private:
    struct Chain;
    std::unique_ptr<Chain> chain;
};

}
