#include "volume/Histogram.h"

#include "foundation/Mutex.h"
#include "foundation/Parallel.h"
#include "gl/shaders/CurrentProgram.h"
#include "volume/TextureTools.h"

#include <GL/glew.h>
#include <glm/common.hpp>
#include <glm/exponential.hpp>

#include <algorithm>
#include <array>
#include <map>

namespace osmara::Histogram {
namespace {

// A uniform of a program has the same value in all contexts, so two threads must not count at the same time.
Mutex programLock;   // guards the programs and their uniforms

// Returns the program that counts the values of a texture with 2 or 3 dimensions. It is created when it is first
// needed. Call this while you hold programLock.
std::shared_ptr<glComputeShader> GetCountingProgram(int dimensions, int channels)
{
    static std::map<std::pair<int, int>, std::shared_ptr<glComputeShader>> programs;
    auto& program = programs[{dimensions, channels}];
    if (!program) {
        constexpr int sourceResource = 920;
        const String definitions =
            String("#version 430\n#define DIMENSIONS ") + dimensions + "\n#define CHANNELS " + channels + "\n";
        program = MakeComputeProgram(definitions + LoadTextResource(sourceResource).c_str(),
                                     String("Histogram::Histogram") + dimensions + "D" + channels);
    }
    return program;
}

// Voxels are counted in groups of this size. It is also the program's local_size, and must stay the same.
glm::ivec3 GroupSize(unsigned textureTarget)
{
    return {8, 8, textureTarget == GL_TEXTURE_3D ? 4 : 1};
}

// Returns how many whole groups fit along each axis, but at least one.
glm::ivec3 WholeGroups(const glm::ivec3& size, const glm::ivec3& groupSize)
{
    return glm::max(size / groupSize, 1);
}

}

// Scales the counts as the Histogram::Flags say. With several flags, each step works on the result of the one before.
// Channels from `channels` on stay as they are.
void ApplyFlags(Bins& bins, int channels, int flags, double voxelCount)
{
    const auto divideBy = [&](const glm::vec4& divisors) {
        for (glm::vec4& bin : bins)
            for (int channel = 0; channel < channels; ++channel)
                if (divisors[channel] != 0)
                    bin[channel] /= divisors[channel];
    };
    if (flags & ClearFirstBin && !bins.empty())
        bins[0] = glm::vec4(0);
    if (flags & DivideBySum) {
        glm::dvec4 sum(0);
        for (const glm::vec4& bin : bins)
            sum += bin;
        divideBy(sum);
    }
    if (flags & DivideByLargest) {
        glm::vec4 largest(0);
        for (const glm::vec4& bin : bins)
            largest = glm::max(largest, bin);
        divideBy(largest);
    }
    if (flags & DivideByVoxelCount)
        divideBy(glm::vec4(static_cast<float>(voxelCount)));
}

static bool IsChannelCountSupported(int channels)
{
    return channels == 1 || channels == 2 || channels == 4;
}

using ChannelCounts = std::array<TextureName, 4>;   // for each channel a row of integers, one for each bin

static ChannelCounts CreateChannelCounts(int binCount)
{
    ChannelCounts counts;
    constexpr int texturesAtOnce = 1, levels = 1;
    for (TextureName& count : counts) {
        unsigned name;
        glCreateTextures(GL_TEXTURE_1D, texturesAtOnce, &name);
        count.Reset(name);
        glTextureStorage1D(count, levels, GL_R32UI, binCount);
        ClearTexture(count);
    }
    return counts;
}

// Counts the values of each channel, and adds them to `counts`. Returns false if the program doesn't compile.
static bool CountOnGraphicsCard(unsigned texture, unsigned target, int channels, int binCount,
                                const ChannelCounts& counts)
{
    const glm::ivec3 groups = WholeGroups(GetTextureDimensions(texture), GroupSize(target));
    const int dimensions = target == GL_TEXTURE_3D ? 3 : 2;
    const int lastBin = binCount - 1;
    const unsigned images[] = {texture, counts[0], counts[1], counts[2], counts[3]};   // the order in the program
    constexpr int firstBinding = 0, imageCount = std::size(images);

    MutexLock guard(programLock);   // until the program has run, because all threads share its uniform
    const auto program = GetCountingProgram(dimensions, channels);
    if (!program->IsCompiled())
        return false;
    UseProgram(program->Program());
    glUniform1i(glGetUniformLocation(program->Program(), "Bins"), lastBin);
    glBindImageTextures(firstBinding, imageCount, images);
    glMemoryBarrier(GL_ALL_BARRIER_BITS);   // a filter may have written the texture
    glDispatchCompute(groups.x, groups.y, groups.z);
    glMemoryBarrier(GL_ALL_BARRIER_BITS);   // the counts are read next
    glBindImageTextures(firstBinding, imageCount, nullptr);
    ReleaseComputeProgram();
    return true;
}

// Returns the counts of one channel.
static std::vector<unsigned> ReadCounts(unsigned texture, int binCount)
{
    constexpr int level = 0;
    std::vector<unsigned> counts(binCount);
    glGetTextureImage(texture, level, GL_RED_INTEGER, GL_UNSIGNED_INT, binCount * sizeof(unsigned), counts.data());
    return counts;
}

// Counts the values of a texture with 1, 2 or 4 channels, and scales the counts as the flags say. Returns false for
// other textures. Needs a current OpenGL context. Count must return the same for voxels in memory: HistogramTest
// compares them.
bool Compute(unsigned texture, Bins& bins, int binCount, int flags)
{
    if (texture == 0 || binCount < 1)
        return false;
    const unsigned target = GetTextureTarget(texture);
    const int channels = GetTextureChannelCount(texture);
    const bool isTargetSupported = target == GL_TEXTURE_2D || target == GL_TEXTURE_3D;
    if (!isTargetSupported || !IsChannelCountSupported(channels))
        return false;
    const ChannelCounts counts = CreateChannelCounts(binCount);
    if (!CountOnGraphicsCard(texture, target, channels, binCount, counts))
        return false;

    bins.resize(binCount);
    for (int channel = 0; channel < channels; ++channel) {
        const std::vector<unsigned> countsOfChannel = ReadCounts(counts[channel], binCount);
        for (int i = 0; i < binCount; ++i)
            bins[i][channel] = static_cast<float>(countsOfChannel[i]);
    }
    const glm::dvec3 size(GetTextureDimensions(texture));
    ApplyFlags(bins, channels, flags, size.x * size.y * size.z);
    return true;
}

using CountTable = std::vector<unsigned>;   // a count for each bin and channel, with the channels of a bin together

// Adds the values of one row of voxels. The values of the channels take turns in the row.
static void CountRow(const float* row, int valueCount, int channels, int binCount, CountTable& table)
{
    for (int i = 0; i < valueCount; ++i) {
        const float bin = row[i] * (binCount - 1);
        const bool isInTable = bin > -1 && bin < binCount;   // rounded towards 0, as on the graphics card
        if (isInTable)
            ++table[int(bin) * channels + i % channels];
    }
}

// Returns the number of voxels in a box that begins at (0, 0, 0).
static uint64_t VoxelCount(const glm::ivec3& end)
{
    return uint64_t(end.x) * end.y * end.z;
}

// Counts the voxels from (0, 0, 0) to `end`. The result consists of several tables, whose sum is the count.
static std::vector<CountTable> CountInParallel(const float* voxels, const glm::ivec3& size, const glm::ivec3& end,
                                               int channels, int binCount)
{
    constexpr int maxTasks = 32;   // more would need much memory, because each task has a table of its own
    const int taskCount = std::min(end.z, maxTasks);
    std::vector<CountTable> tables(taskCount);
    const auto countSlices = [&](size_t task) {
        CountTable table(size_t(binCount) * channels);
        for (int z = static_cast<int>(task); z < end.z; z += taskCount)   // the tasks take turns with the slices
            for (int y = 0; y < end.y; ++y) {
                const size_t rowIndex = size_t(z) * size.y + y;
                CountRow(voxels + rowIndex * size.x * channels, end.x * channels, channels, binCount, table);
            }
        tables[task] = std::move(table);
    };
    RunParallel(taskCount, countSlices);
    return tables;
}

static uint64_t SumOverTables(const std::vector<CountTable>& tables, size_t entry)
{
    uint64_t sum = 0;
    for (const CountTable& table : tables)
        sum += table[entry];
    return sum;
}

// Returns the same counts as Compute, but from voxels in memory: a volume's histogram may come from either. Compute
// only counts whole groups of voxels. It leaves out the voxels beyond the last group, and fills up a volume that is
// smaller than one group with zeros. So this does the same.
bool Count(const float* voxels, const glm::ivec3& size, int channels, Bins& bins, int binCount, int flags)
{
    if (!voxels || binCount < 1 || !IsChannelCountSupported(channels))
        return false;
    const glm::ivec3 groupSize = GroupSize(GL_TEXTURE_3D);
    const glm::ivec3 endOfGroups = WholeGroups(size, groupSize) * groupSize;
    const glm::ivec3 endOfVoxels = glm::min(endOfGroups, size);   // a small volume ends within its only group
    const std::vector<CountTable> tables = CountInParallel(voxels, size, endOfVoxels, channels, binCount);

    bins.resize(binCount);
    for (int i = 0; i < binCount; ++i)
        for (int channel = 0; channel < channels; ++channel) {
            const uint64_t zerosOfPadding = i == 0 ? VoxelCount(endOfGroups) - VoxelCount(endOfVoxels) : 0;
            const uint64_t counted = SumOverTables(tables, size_t(i) * channels + channel);
            bins[i][channel] = static_cast<float>(counted + zerosOfPadding);
        }
    ApplyFlags(bins, channels, flags, static_cast<double>(VoxelCount(size)));
    return true;
}

// Returns each channel's entropy in bits. Its bins must add up to 1.
glm::vec4 Entropy(const Bins& bins)
{
    glm::dvec4 entropy(0);
    for (const glm::vec4& bin : bins)
        for (int channel = 0; channel < 4; ++channel)
            if (bin[channel] > 0)
                entropy[channel] -= bin[channel] * std::log2(double(bin[channel]));
    return entropy;
}

// Reduces the bins to at most one for each column of a plot, and takes the highest of those that fall into a column.
Bins HighestOfColumns(const Bins& bins, size_t columns)
{
    Bins reduced(std::min(columns, bins.size()), glm::vec4(0));
    if (columns == 0)
        return reduced;
    for (size_t i = 0; i < bins.size(); ++i) {
        const size_t columnIndex = i * reduced.size() / bins.size();
        reduced[columnIndex] = glm::max(reduced[columnIndex], bins[i]);
    }
    return reduced;
}

// Returns for each bin the sum of all bins up to it, divided by the sum of all. So the result rises to 1, or is 0 for a
// channel without counts.
Bins Cumulative(const Bins& bins)
{
    Bins cumulative;
    glm::dvec4 sum(0);
    for (const glm::vec4& bin : bins) {
        sum += glm::dvec4(bin);
        cumulative.push_back(sum);
    }
    for (int channel = 0; channel < 4; ++channel) {
        const float total = sum[channel] != 0 ? static_cast<float>(sum[channel]) : 1;
        for (glm::vec4& bin : cumulative)
            bin[channel] /= total;
    }
    return cumulative;
}

// Returns the sum in the first bin that isn't empty; 0 if all are.
static float FindLowestSum(const Bins& cumulative, int channel)
{
    for (const glm::vec4& sum : cumulative)
        if (sum[channel] > 0)
            return sum[channel];
    return 0;
}

// If the first bins are empty, stretches these sums (see Cumulative) so that they rise from 0 in the first filled bin
// to 1 in the last one. Equalization uses them as new values of the voxels, of which the lowest then becomes 0. The
// empty bins get negative sums, but none of the counted voxels has such a value.
Bins RescaleCumulative(const Bins& cumulative)
{
    Bins rescaled = cumulative;
    for (int channel = 0; channel < 4; ++channel) {
        const float lowest = FindLowestSum(cumulative, channel);
        const bool areFirstBinsEmpty = lowest > 0 && !(cumulative[0][channel] > 0);
        const bool areAllInOneBin = lowest == 1;
        if (areFirstBinsEmpty && !areAllInOneBin)
            for (glm::vec4& sum : rescaled)
                sum[channel] = (sum[channel] - lowest) / (1 - lowest);
    }
    return rescaled;
}

}
