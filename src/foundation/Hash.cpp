#include "foundation/Hash.h"

#include "platform/Files.h"

#include <algorithm>
#include <cstdio>
#include <openssl/evp.h>

namespace osmara {

Hash_t::Hash_t(const char* algorithm)
    : algorithm(algorithm), context(EVP_MD_CTX_new(), EVP_MD_CTX_free),
      digest(EVP_MD_get_size(EVP_get_digestbyname(algorithm)))
{
    Reset();
}

Hash_t::~Hash_t() = default;

void Hash_t::Reset()
{
    EVP_DigestInit_ex(context.get(), EVP_get_digestbyname(algorithm), nullptr);
}

void Hash_t::Update(const void* data, size_t length)
{
    EVP_DigestUpdate(context.get(), data, length);
}

// Adds the file's contents to the message. Returns false if not every byte could be read; the message then contains a
// part of the file.
bool Hash_t::UpdateFile(const char* path)
{
    if (!path)
        return false;
    const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(NativePath(path).c_str(), "rb"), std::fclose);
    if (!file)
        return false;

    constexpr size_t maxPieceSize = 1 << 20;
    std::setbuf(file.get(), nullptr);   // such large pieces need no buffer
    std::vector<unsigned char> piece(maxPieceSize);
    while (const size_t length = std::fread(piece.data(), 1, piece.size(), file.get()))
        Update(piece.data(), length);
    const bool hasReadError = std::ferror(file.get());   // otherwise fread has stopped at the end of the file
    return !hasReadError;
}

void Hash_t::Finalize()
{
    EVP_DigestFinal_ex(context.get(), digest.data(), nullptr);
}

String Hash_t::HexDigest() const
{
    return ToHex(digest);
}

// Copies the digest to `output`, which must have room for it: 20 bytes for SHA-1; 28, 32, 48 or 64 for SHA-2 with 224,
// 256, 384 or 512 bits. Returns false for a null pointer.
bool Hash_t::GetDigest(unsigned char* output) const
{
    if (!output)
        return false;
    std::copy(digest.begin(), digest.end(), output);
    return true;
}

SHA1::SHA1() : Hash_t("SHA1") {}

static const char* Sha2Algorithm(int bits)
{
    switch (bits) {
    case 224:
        return "SHA224";
    case 384:
        return "SHA384";
    case 512:
        return "SHA512";
    default:
        return "SHA256";
    }
}

SHA2::SHA2(int bits) : Hash_t(Sha2Algorithm(bits)) {}

static String HexDigestOf(Hash_t&& hash, const String& text)
{
    hash.Update(text);
    hash.Finalize();
    return hash.HexDigest();
}

String Sha1Hex(const String& text)
{
    return HexDigestOf(SHA1(), text);
}

String Sha2Hex(const String& text, int bits)
{
    return HexDigestOf(SHA2(bits), text);
}

}
