#pragma once

#include <glm/vec3.hpp>

#include <vector>

namespace osmara {

// Knows the smallest and largest value in every part of a volume, down to a sixteenth of each axis, so that rays can
// skip what shows nothing.
class VolumeOctree {
public:
    VolumeOctree();   // of a volume whose voxels nobody knows: everything may hold something
    // Looks at the first channel of each voxel.
    VolumeOctree(const float* voxels, const glm::ivec3& size, int channels = 1);

    struct Box {
        glm::vec3 low, high;   // in shares of the volume, 0 to 1
    };
    // Boxes that hold a value between the two. Neighbours are joined where all of them do. Values up to 0 are air,
    // unless the range begins below it.
    std::vector<Box> VisibleBoxes(float lowest, float highest) const;

private:
    struct Range {
        float minimum, maximum;
    };
    // The volume cut into cells. Each level halves those axes that are still long enough.
    struct Level {
        glm::ivec3 cells;
        std::vector<Range> ranges;   // x fastest
        size_t Index(const glm::ivec3& cell) const { return (size_t(cell.z) * cells.y + cell.y) * cells.x + cell.x; }
    };
    enum class Part { Hidden, Some, Whole };

    static void ScanVoxels(Level& level, const float* voxels, const glm::ivec3& size, int channels);
    static void JoinCells(const Level& fine, Level& coarse);
    Part Collect(size_t depth, const glm::ivec3& cell, float lowest, float highest, std::vector<Box>& boxes) const;

    std::vector<Level> levels;   // the first is the whole volume
    bool endsAtLimit = true;     // cells of the last level are too small to be cut further
};

}
