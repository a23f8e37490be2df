#pragma once

#include "foundation/String.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct evp_md_ctx_st;

namespace osmara {

// The digest of a message that comes in pieces: call Update for each piece, then Finalize, then read the digest.
// Reset begins the next message.
class Hash_t {
public:
    ~Hash_t();

    void Reset();
    void Update(const void* data, size_t length);
    void Update(const std::vector<unsigned char>& data) { Update(data.data(), data.size()); }
    void Update(const std::string& text) { Update(text.data(), text.size()); }
    bool UpdateFile(const char* path);   // false when not every byte of the file could be read
    void Finalize();

    String HexDigest() const;                      // upper case
    bool GetDigest(unsigned char* output) const;   // false for a null pointer

protected:
    explicit Hash_t(const char* algorithm);

private:
    const char* algorithm;
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context;
    std::vector<uint8_t> digest;
};

class SHA1 : public Hash_t {
public:
    SHA1();
};

class SHA2 : public Hash_t {
public:
    explicit SHA2(int bits = 256);   // 224, 256, 384 or 512; anything else is 256
};

String Sha1Hex(const String& text);
String Sha2Hex(const String& text, int bits = 256);

}
