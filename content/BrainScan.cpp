#include "BrainScan.h"

#include "Surface.h"
#include "foundation/Parallel.h"
#include "nifti/reading/VolumeFile.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <functional>
#include <glm/common.hpp>
#include <numeric>
#include <span>
#include <stdexcept>
#include <vtkPolyData.h>

namespace osmara::content {

namespace {

const std::string folder = "/usr/share/mricron/templates/";

// Returns the voxels of a file in the grid's order. Throws an exception if the file doesn't fit the grid.
std::vector<float> ReadScan(const std::string& name, const Grid& grid)
{
    const VolumeReading reading = ReadVolumeFile(folder + name);
    if (!reading.image)
        throw std::runtime_error(name + " is not read: " + reading.remark);
    const FloatImage& image = *reading.image;
    for (int axis = 0; axis < 3; ++axis)
        if (image.GetDirection()[axis][axis] < 0.99 ||
            int(image.GetBufferedRegion().GetSize()[axis]) != grid.size[axis])
            throw std::runtime_error(name + " has other axes or another size than expected");
    return {image.GetBufferPointer(), image.GetBufferPointer() + grid.Count()};
}

// Blurs along x (0), y (1) or z (2). `weights` are those of the voxels from `reach` before to `reach` after a voxel.
// Voxels outside the field count as 0.
void BlurAlong(int axis, Field& field, const std::vector<float>& weights)
{
    const int reach = int(weights.size() / 2), length = field.size[axis];
    const float sum = std::accumulate(weights.begin(), weights.end(), 0.f);
    const size_t strides[] = {1, size_t(field.size.x), size_t(field.size.x) * size_t(field.size.y)};
    const size_t stride = strides[axis];   // from a value to that of the next voxel along the axis
    const std::vector<float> source = field.values;
    for (size_t i = 0; i < source.size(); ++i) {
        const int position = int(i / stride % size_t(length));
        const int first = std::max(-reach, -position), last = std::min(reach, length - 1 - position);
        float value = 0;
        for (int k = first; k <= last; ++k)
            value += weights[k + reach] * source[ptrdiff_t(i) + k * ptrdiff_t(stride)];
        field.values[i] = value / sum;
    }
}

// A Gaussian blur. `sigma` is in voxels.
void Blur(Field& field, double sigma)
{
    const int reach = int(std::ceil(3 * sigma));   // the weights beyond are close to 0
    std::vector<float> weights;
    for (int i = -reach; i <= reach; ++i)
        weights.push_back(float(std::exp(-0.5 * i * i / (sigma * sigma))));
    for (int axis = 0; axis < 3; ++axis)
        BlurAlong(axis, field, weights);
}

// Blurs a mask of 0 and 1, and turns it into a field that is 0 where the blurred mask has the value `level`.
void Soften(Field& mask, double sigma)
{
    constexpr float level = 0.45f;   // at 0.5, small round shapes would shrink
    Blur(mask, sigma);
    for (float& value : mask.values)
        value = level - value;
}

glm::ivec3 VoxelAt(const Grid& grid, size_t index)   // the inverse of Grid::Index
{
    const size_t width = size_t(grid.size.x), height = size_t(grid.size.y);
    return {int(index % width), int(index / width % height), int(index / (width * height))};
}

bool IsInGrid(const Grid& grid, const glm::ivec3& voxel)
{
    const glm::ivec3 &v = voxel, &size = grid.size;
    return v.x >= 0 && v.y >= 0 && v.z >= 0 && v.x < size.x && v.y < size.y && v.z < size.z;
}

const glm::ivec3 stepsToNeighbours[] = {{-1, 0, 0}, {1, 0, 0}, {0, -1, 0}, {0, 1, 0}, {0, 0, -1}, {0, 0, 1}};
enum class Directions { WithinSlice, All };

// Marks the seeds, and all voxels that can be reached from them by steps to neighbours that the function allows. Voxels
// that have the mark already are neither counted nor passed. Returns how many were marked.
template <class IsAllowed>
size_t Flood(const Grid& grid, const std::vector<size_t>& seeds, std::vector<uint8_t>& marks, uint8_t mark,
             Directions directions, IsAllowed isAllowed)
{
    // The first four steps stay in the same axial slice.
    const std::span usedSteps(stepsToNeighbours, directions == Directions::WithinSlice ? 4 : 6);
    size_t count = 0;
    for (const size_t seed : seeds)
        marks[seed] = mark;
    std::vector<size_t> toVisit = seeds;   // marked voxels whose neighbours must still be checked
    while (!toVisit.empty()) {
        const glm::ivec3 voxel = VoxelAt(grid, toVisit.back());
        toVisit.pop_back();
        ++count;
        for (const glm::ivec3& step : usedSteps) {
            const glm::ivec3 neighbour = voxel + step;
            if (!IsInGrid(grid, neighbour))
                continue;
            const size_t i = grid.Index(neighbour.x, neighbour.y, neighbour.z);
            if (marks[i] == mark || !isAllowed(i))
                continue;
            marks[i] = mark;
            toVisit.push_back(i);
        }
    }
    return count;
}

// Returns a voxel of the largest connected piece of tissue. Smaller pieces are noise around the head.
template <class IsTissue>
size_t FindLargestPiece(const Grid& grid, IsTissue isTissue)
{
    constexpr uint8_t visited = 1;
    std::vector<uint8_t> marks(grid.Count(), 0);
    size_t largestSize = 0, largestPiece = 0;
    for (size_t i = 0; i < grid.Count(); ++i) {
        if (!isTissue(i) || marks[i] == visited)
            continue;
        const size_t size = Flood(grid, {i}, marks, visited, Directions::All, isTissue);
        if (size > largestSize) {
            largestSize = size;
            largestPiece = i;
        }
    }
    return largestPiece;
}

// Returns the voxels at the edges of all axial slices.
std::vector<size_t> SliceEdges(const Grid& grid)
{
    std::vector<size_t> voxels;
    for (int z = 0; z < grid.size.z; ++z)
        for (int y = 0; y < grid.size.y; ++y)
            for (int x = 0; x < grid.size.x; ++x)
                if (x == 0 || y == 0 || x == grid.size.x - 1 || y == grid.size.y - 1)
                    voxels.push_back(grid.Index(x, y, z));
    return voxels;
}

// Returns 1 for the voxels of the head, including its enclosed cavities, and 0 for all others.
Field FindHead(const Grid& grid, const std::vector<float>& scan)
{
    constexpr float brightestAir = 25;
    Field smooth{glm::ivec3(0), grid.size, scan};
    Blur(smooth, 1);
    const auto isTissue = [&](size_t i) { return smooth.values[i] > brightestAir; };

    enum Mark : uint8_t { Cavity, Tissue, Outside };   // a cavity is what neither of the two steps reaches
    std::vector<uint8_t> marks(grid.Count(), Cavity);
    Flood(grid, {FindLargestPiece(grid, isTissue)}, marks, Tissue, Directions::All, isTissue);

    // All that can be reached from a slice's edge is outside the head.
    const auto isNotHead = [&](size_t i) { return marks[i] != Tissue; };
    std::vector<size_t> edges = SliceEdges(grid);
    std::erase_if(edges, [&](size_t i) { return !isNotHead(i); });
    Flood(grid, edges, marks, Outside, Directions::WithinSlice, isNotHead);

    Field head{glm::ivec3(0), grid.size, std::vector<float>(grid.Count())};
    std::ranges::transform(marks, head.values.begin(), [](uint8_t mark) { return mark == Outside ? 0.f : 1.f; });
    return head;
}

struct LabelledRegion {
    int label;
    const Structure* structure;
    bool isLeft;
};

// Reads the text file that belongs to the scan. Each line has a region's voxel value, its label and its atlas number.
std::vector<LabelledRegion> ReadRegions()
{
    std::ifstream file(folder + "aal.nii.txt");
    std::vector<LabelledRegion> regions;
    int label = 0, number = 0;
    for (std::string name; file >> label >> name >> number;) {
        const bool sided = name.ends_with("_L") || name.ends_with("_R");
        regions.push_back(
            {label, &FindBrainRegion(sided ? name.substr(0, name.size() - 2) : name), name.ends_with("_L")});
    }
    if (regions.size() != 116)
        throw std::runtime_error("The list of the brain's regions is not as expected");
    return regions;
}

// What the labels say about a region of the brain.
struct RegionVoxels {
    glm::ivec3 low, high;   // the corners of its box, both inside
    size_t count = 0;
    double sumX = 0;   // of the voxels' middles
};

RegionVoxels FindVoxels(const Grid& grid, const std::vector<float>& labels, int label)
{
    RegionVoxels voxels = {.low = grid.size, .high = glm::ivec3(-1)};
    for (int z = 0; z < grid.size.z; ++z)
        for (int y = 0; y < grid.size.y; ++y)
            for (int x = 0; x < grid.size.x; ++x)
                if (int(labels[grid.Index(x, y, z)]) == label) {
                    voxels.low = glm::min(voxels.low, glm::ivec3(x, y, z));
                    voxels.high = glm::max(voxels.high, glm::ivec3(x, y, z));
                    voxels.sumX += x + 0.5;
                    ++voxels.count;
                }
    return voxels;
}

// Left and right must never be mixed up, so each region's label is compared with the side on which its voxels are.
// Throws an exception if they don't match, or if there are no voxels.
void CheckRegion(const Grid& grid, const LabelledRegion& region, const RegionVoxels& voxels)
{
    if (voxels.count == 0)
        throw std::runtime_error("The brain lacks " + region.structure->name);
    const bool isOnLeft = voxels.sumX / double(voxels.count) > grid.size.x / 2.0;   // x grows to the left
    if (region.structure->sided && isOnLeft != region.isLeft)
        throw std::runtime_error("Left and right of the brain are exchanged: " + region.structure->name);
}

// Returns 1 for the region's voxels and 0 for all others, in a section of the grid around the region.
Field MakeMask(const Grid& grid, const std::vector<float>& labels, int label, const RegionVoxels& voxels)
{
    constexpr int margin = 4;   // room for blurring the mask
    Field mask;
    mask.begin = glm::max(voxels.low - margin, glm::ivec3(0));
    mask.size = glm::min(voxels.high + margin + 1, grid.size) - mask.begin;
    const glm::ivec3 end = mask.begin + mask.size;
    mask.values.reserve(size_t(mask.size.x) * size_t(mask.size.y) * size_t(mask.size.z));
    for (int z = mask.begin.z; z < end.z; ++z)
        for (int y = mask.begin.y; y < end.y; ++y)
            for (int x = mask.begin.x; x < end.x; ++x)
                mask.values.push_back(int(labels[grid.Index(x, y, z)]) == label ? 1.f : 0.f);
    return mask;
}

// `labels` has the number of a region for each voxel of the brain.
Mesh MakeRegionMesh(const Grid& grid, const std::vector<float>& labels, const LabelledRegion& region)
{
    const RegionVoxels voxels = FindVoxels(grid, labels, region.label);
    CheckRegion(grid, region, voxels);
    Field mask = MakeMask(grid, labels, region.label, voxels);
    const bool isSmall = voxels.count < 5000;   // blurred less, because small shapes shrink
    Soften(mask, isSmall ? 0.7 : 1);
    return {region.structure, MakeSurface(mask, grid)};
}

// `head` is 1 inside the head and 0 outside.
Mesh MakeHeadMesh(const Grid& grid, Field head)
{
    Soften(head, 1);
    return {&FindStructure("Body outline"), MakeSurface(head, grid)};
}

// Returns the scan's grey values without the noise around the head. The soft edge of the skin stays: a sharp edge would
// look rough in 3D. `head` is 1 inside the head and 0 outside.
std::vector<uint8_t> MakeHeadPicture(const std::vector<float>& scan, Field head)
{
    constexpr float brightness = 1.6f;   // makes the dark brain clearly visible, while parts of the skin become white
    Blur(head, 1.5);
    std::vector<uint8_t> picture(scan.size());
    for (size_t i = 0; i < scan.size(); ++i) {
        const float visibleFraction = std::min(4 * head.values[i], 1.f);   // 1 even a little outside the head
        picture[i] = uint8_t(std::clamp(scan[i] * brightness * visibleFraction, 0.f, 255.f));
    }
    return picture;
}

}

// Reads two files of the same size: a scan, and the number of a region for each of its voxels.
AreaModel ReadBrain(const Grid& grid)
{
    const std::vector<float> scan = ReadScan("ch2.nii.gz", grid), labels = ReadScan("aal.nii.gz", grid);
    const Field head = FindHead(grid, scan);

    std::vector<std::function<Mesh()>> meshMakers = {[&] { return MakeHeadMesh(grid, head); }};
    for (const LabelledRegion& region : ReadRegions())
        meshMakers.push_back([&grid, &labels, region] { return MakeRegionMesh(grid, labels, region); });

    AreaModel model{grid, MakeHeadPicture(scan, head), std::vector<Mesh>(meshMakers.size())};
    RunParallel(meshMakers.size(), [&](size_t i) { model.meshes[i] = meshMakers[i](); });
    return model;
}

}
