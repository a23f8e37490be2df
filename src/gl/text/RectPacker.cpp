#include "gl/text/RectPacker.h"

#include <algorithm>
#include <functional>

namespace osmara {

// Packs rectangles into square bins, the largest ones first. `sizes` contains the width and height of each rectangle,
// one after the other. `result` gets one list for each bin, with index, x, y and rotation of each rectangle in it. It
// is empty if a rectangle and the gap beside it don't fit into a bin.
void RectPacker::Pack(const std::vector<int>& sizes, std::vector<std::vector<int>>& result, int binSize,
                      bool allowRotation, int gap)
{
    rects.clear();
    nodes.clear();
    result.clear();
    packedCount = 0;
    for (size_t i = 0; i + 1 < sizes.size(); i += 2) {
        const int width = sizes[i], height = sizes[i + 1];
        const bool fitsIntoBin = std::max(width, height) + gap <= binSize;
        if (!fitsIntoBin)
            return;   // otherwise, the loop below would never end
        rects.push_back({.width = width, .height = height, .id = int(i / 2)});
    }
    std::ranges::stable_sort(rects, std::ranges::greater(), &PackRect::Area);

    while (packedCount < int(rects.size())) {
        const int root = int(nodes.size());
        nodes.push_back({.width = binSize, .height = binSize});
        Fill(root, allowRotation, gap);
        Collect(root, result.emplace_back());
    }
}

// Places the largest rectangle that fits into this free space, and then fills the two parts that remain of the space.
// Ends when no rectangle fits.
void RectPacker::Fill(int node, bool allowRotation, int gap)
{
    while (true) {
        const auto fits = [&](int width, int height) {
            return nodes[node].width >= width + gap && nodes[node].height >= height + gap;
        };
        const auto canBePlaced = [&](const PackRect& rect) {
            const bool fitsRotated = allowRotation && fits(rect.height, rect.width);
            return !rect.packed && (fits(rect.width, rect.height) || fitsRotated);
        };
        const auto rect = std::ranges::find_if(rects, canBePlaced);   // the first one is the largest
        if (rect == rects.end())
            return;

        const bool mustBeRotated = !fits(rect->width, rect->height);
        if (mustBeRotated) {
            std::swap(rect->width, rect->height);
            rect->rotated = !rect->rotated;
        }
        ++packedCount;
        Split(node, int(rect - rects.begin()), gap);

        Fill(nodes[node].left, allowRotation, gap);
        node = nodes[node].right;   // is filled by the next round of this loop
    }
}

// Places the rectangle in the top left corner of the node's space. What remains beside and below it is divided in two,
// so that one part is as large as possible. This part becomes the left child, which is filled first.
void RectPacker::Split(int node, int rectIndex, int gap)
{
    PackRect& rect = rects[rectIndex];
    const PackRect space = nodes[node];
    const int usedWidth = rect.width + gap, usedHeight = rect.height + gap;
    const int right = space.x + usedWidth, bottom = space.y + usedHeight;
    const int widthBeside = space.width - usedWidth, heightBelow = space.height - usedHeight;

    // The corner to the right of the rectangle and below it belongs either to the part beside it, or to the one below.
    const PackRect beside{.x = right, .y = space.y, .width = widthBeside, .height = usedHeight};
    const PackRect below{.x = space.x, .y = bottom, .width = usedWidth, .height = heightBelow};
    const PackRect besideWithCorner{.x = right, .y = space.y, .width = widthBeside, .height = space.height};
    const PackRect belowWithCorner{.x = space.x, .y = bottom, .width = space.width, .height = heightBelow};
    const bool isCornerBeside =
        std::max(below.Area(), besideWithCorner.Area()) > std::max(beside.Area(), belowWithCorner.Area());
    const PackRect& partWithoutCorner = isCornerBeside ? below : beside;
    const PackRect& partWithCorner = isCornerBeside ? besideWithCorner : belowWithCorner;
    const bool isPartWithCornerLarger = partWithCorner.Area() >= partWithoutCorner.Area();

    PackRect& parent = nodes[node];
    parent.left = int(nodes.size());
    parent.right = parent.left + 1;
    parent.width = rect.width;
    parent.height = rect.height;
    parent.id = rect.id;
    parent.rotated = rect.rotated;
    rect.packed = true;
    nodes.push_back(isPartWithCornerLarger ? partWithCorner : partWithoutCorner);   // may invalidate `parent`
    nodes.push_back(isPartWithCornerLarger ? partWithoutCorner : partWithCorner);
}

// Appends index, x, y and rotation of each rectangle in this node and below it.
void RectPacker::Collect(int node, std::vector<int>& packedRects) const
{
    const auto hasRectangle = [this](int index) { return index >= 0 && nodes[index].id >= 0; };
    for (; hasRectangle(node); node = nodes[node].right) {
        const PackRect& packed = nodes[node];
        packedRects.insert(packedRects.end(), {packed.id, packed.x, packed.y, packed.rotated});
        Collect(packed.left, packedRects);
    }
}

}
