#include "bench/Bench.h"
#include "foundation/CompressedBlock.h"
#include "foundation/Hash.h"

#include <cmath>
#include <openssl/sha.h>
#include <random>
#include <zlib.h>

using namespace osmara;

// 64 MiB of 16-bit values as a scanner gives them: smooth shapes with some noise.
static std::vector<char> ScanLikeData()
{
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 12);
    std::vector<char> bytes(64 << 20);
    auto* values = reinterpret_cast<int16_t*>(bytes.data());
    for (int z = 0; z < 128; ++z)
        for (int y = 0; y < 512; ++y)
            for (int x = 0; x < 512; ++x) {
                const bool inBody = std::hypot(x - 256, (y - 256) * 1.4) < 230;
                *values++ =
                    inBody ? int16_t(40 * std::sin(x * 0.02 + z * 0.05) * std::cos(y * 0.03) + noise(random)) : -1000;
            }
    return bytes;
}

int main()
{
    const std::vector<char> scan = ScanLikeData();
    std::vector<char> whole;
    const double oneCall = Seconds(
        [&] {
            uLongf length = compressBound(scan.size());
            whole.resize(length);
            compress2(reinterpret_cast<Bytef*>(whole.data()), &length, reinterpret_cast<const Bytef*>(scan.data()),
                      scan.size(), 9);
            whole.resize(length);
        },
        1);
    size_t blockSize = 0;
    const double block =
        Seconds([&] { blockSize = CompressedBlock(scan.data(), uint32_t(scan.size())).bytes.size(); }, 1);
    Report("time to compress 64 MiB, against one call of zlib", block / oneCall, 0.5);
    Report("its size, against that call's", double(blockSize) / whole.size(), 1.01);

    const std::vector<char> large(256 << 20, 'x');
    const double ours = Seconds([&] {
        osmara::SHA1 hash;
        hash.Update(large.data(), large.size());
        hash.Finalize();
    });
    unsigned char digest[SHA_DIGEST_LENGTH];
    const double library =
        Seconds([&] { ::SHA1(reinterpret_cast<const unsigned char*>(large.data()), large.size(), digest); });
    Report("SHA-1 of 256 MiB, against the library's one call", ours / library, 1.1);
}
