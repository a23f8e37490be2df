#pragma once

#include <vector>

namespace osmara {

// Places rectangles into square bins, largest first, cutting the free room of a bin in two after each.
class RectPacker {
public:
    // sizes: width and height of each rectangle in turn. result: for each bin the places (index, x, y, 1 when turned
    // by 90 degrees, else 0), in turn; empty when a rectangle with its gap is larger than a bin.
    void Pack(const std::vector<int>& sizes, std::vector<std::vector<int>>& result, int binSize, bool allowRotation,
              int gap);

private:
    struct PackRect {
        int x = 0, y = 0, width = 0, height = 0;
        int id = -1;
        int left = -1, right = -1;   // children of a node
        bool rotated = false, packed = false;
    };
    void Fill(int node, bool allowRotation, int gap);
    void Split(int node, int rect, int gap);
    void Collect(int node, std::vector<int>& places) const;

    int packedCount = 0;
    std::vector<PackRect> rects, nodes;
};

}
