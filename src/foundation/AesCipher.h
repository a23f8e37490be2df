#pragma once

#include "foundation/String.h"

#include <cstdint>
#include <vector>

namespace osmara {

// AES over whole byte vectors, filled up with zero bytes to full blocks of 16. Each call starts anew from the stored
// vector. A key or vector of the wrong length is logged, and every result is then empty.
class AesCipher {
public:
    static constexpr int CBC = 1;   // any other mode is ECB, which needs no vector

    // Hexadecimal texts: 32, 48 or 64 digits of key, at least 32 of the vector.
    AesCipher(const String& key, const String& vector, int mode);

    std::vector<char> Encrypt(std::vector<char>& data) const;         // fills up the data itself
    std::vector<char> Decrypt(const std::vector<char>& data) const;   // the zero bytes at the end stay

private:
    std::vector<char> Run(const std::vector<char>& data, bool encrypt) const;

    std::vector<uint8_t> key;
    std::vector<uint8_t> vector;
    int mode;
};

}
