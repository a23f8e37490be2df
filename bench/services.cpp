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

// The yardstick for compressing: a single call of zlib, with its highest compression.
static std::vector<char> CompressAtOnce(const std::vector<char>& data)
{
    constexpr int highestLevel = 9;
    uLongf length = compressBound(data.size());
    std::vector<char> compressed(length);
    compress2(reinterpret_cast<Bytef*>(compressed.data()), &length, reinterpret_cast<const Bytef*>(data.data()),
              data.size(), highestLevel);
    compressed.resize(length);
    return compressed;
}

static void MeasureCompression()
{
    const std::vector<char> scan = ScanLikeData();
    std::vector<char> zlibResult;
    const double zlibSeconds = Seconds([&] { zlibResult = CompressAtOnce(scan); }, 1);
    size_t blockSize = 0;
    const double blockSeconds =
        Seconds([&] { blockSize = CompressedBlock(scan.data(), uint32_t(scan.size())).bytes.size(); }, 1);
    Report("time to compress 64 MiB, against one call of zlib", blockSeconds / zlibSeconds, 0.5);
    Report("its size, against that call's", double(blockSize) / zlibResult.size(), 1.01);
}

static void MeasureHash()
{
    const std::vector<char> data(256 << 20, 'x');
    const double ours = Seconds([&] {
        osmara::SHA1 hash;
        hash.Update(data.data(), data.size());
        hash.Finalize();
    });
    unsigned char digest[SHA_DIGEST_LENGTH];
    const double library =
        Seconds([&] { ::SHA1(reinterpret_cast<const unsigned char*>(data.data()), data.size(), digest); });
    Report("SHA-1 of 256 MiB, against the library's one call", ours / library, 1.1);
}

int main()
{
    MeasureCompression();
    MeasureHash();
}
