#pragma once

#include <optional>
#include <utility>
#include <vector>

namespace osmara {

// Packs rectangles into square bins, the largest ones first. After each, the remaining space is divided into two parts.
class RectPacker {
public:
    // `sizes` contains the width and height of each rectangle, one after the other. `result` gets one list for each
    // bin, with four numbers for each rectangle in it: its index, x, y, and whether it was rotated by 90 degrees. The
    // result is empty if a rectangle and the gap beside it don't fit into a bin.
    void Pack(const std::vector<int>& sizes, std::vector<std::vector<int>>& result, int binSize, bool allowRotation,
              int gap);

private:
    struct PackRect {
        int x = 0, y = 0, width = 0, height = 0;
        int id = -1;
        int left = -1, right = -1;   // the nodes of the remaining space's two parts, the larger one first
        bool rotated = false, packed = false;

        int Area() const { return width * height; }
    };
    bool SetRectangles(const std::vector<int>& sizes, int binSize, int gap);
    bool Fits(int node, int width, int height, int gap) const;
    std::optional<int> FindLargestThatFits(int node, bool allowRotation, int gap) const;
    void Fill(int node, bool allowRotation, int gap);
    void Place(PackRect& rect, int nodeIndex, int gap);
    static std::pair<PackRect, PackRect> DivideRest(const PackRect& space, int usedWidth, int usedHeight);
    void Collect(int node, std::vector<int>& packedRects) const;

    int packedCount = 0;
    std::vector<PackRect> rects, nodes;
};

}
