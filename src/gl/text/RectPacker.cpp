#include "gl/text/RectPacker.h"

#include <algorithm>
#include <functional>

namespace osmara {

// Reads the rectangles, and sorts them: the largest first. Returns false if a rectangle and the gap beside it don't fit
// into an empty bin: Pack would never end.
bool RectPacker::SetRectangles(const std::vector<int>& sizes, int binSize, int gap)
{
    rects.clear();
    for (size_t i = 0; i + 1 < sizes.size(); i += 2) {
        const int width = sizes[i], height = sizes[i + 1];
        const bool fitsIntoBin = std::max(width, height) + gap <= binSize;
        if (!fitsIntoBin)
            return false;
        rects.push_back({.width = width, .height = height, .id = int(i / 2)});
    }
    std::ranges::stable_sort(rects, std::ranges::greater(), &PackRect::Area);
    return true;
}

// Packs rectangles into square bins, the largest ones first. `sizes` contains the width and height of each rectangle,
// one after the other. `result` gets one list for each bin, with index, x, y and rotation of each rectangle in it. It
// is empty if a rectangle and the gap beside it don't fit into a bin.
void RectPacker::Pack(const std::vector<int>& sizes, std::vector<std::vector<int>>& result, int binSize,
                      bool allowRotation, int gap)
{
    nodes.clear();
    result.clear();
    packedCount = 0;
    if (!SetRectangles(sizes, binSize, gap))
        return;
    while (packedCount < int(rects.size())) {
        const int emptyBin = int(nodes.size());
        nodes.push_back({.width = binSize, .height = binSize});
        Fill(emptyBin, allowRotation, gap);
        Collect(emptyBin, result.emplace_back());
    }
}

// Whether a rectangle of this size, with the gap beside and below it, fits into the node's free space.
bool RectPacker::Fits(int node, int width, int height, int gap) const
{
    return nodes[node].width >= width + gap && nodes[node].height >= height + gap;
}

// Returns the index in `rects`, or nullopt if no remaining rectangle fits.
std::optional<int> RectPacker::FindLargestThatFits(int node, bool allowRotation, int gap) const
{
    for (int i = 0; i < int(rects.size()); ++i) {   // the largest comes first
        const PackRect& rect = rects[i];
        if (rect.packed)
            continue;
        const bool fitsRotated = allowRotation && Fits(node, rect.height, rect.width, gap);
        if (fitsRotated || Fits(node, rect.width, rect.height, gap))
            return i;
    }
    return std::nullopt;
}

// Places the largest rectangle that fits into this free space, and then fills the two parts that remain of the space.
// Ends when no rectangle fits.
void RectPacker::Fill(int node, bool allowRotation, int gap)
{
    while (const std::optional<int> rectIndex = FindLargestThatFits(node, allowRotation, gap)) {
        PackRect& rect = rects[*rectIndex];
        const bool mustBeRotated = !Fits(node, rect.width, rect.height, gap);
        if (mustBeRotated) {
            std::swap(rect.width, rect.height);
            rect.rotated = true;
        }
        Place(rect, node, gap);
        Fill(nodes[node].left, allowRotation, gap);
        node = nodes[node].right;   // is filled by the next round of this loop
    }
}

// Divides what remains beside and below a rectangle in the top left corner of the space, so that one part is as large
// as possible. Returns this part first.
std::pair<RectPacker::PackRect, RectPacker::PackRect> RectPacker::DivideRest(const PackRect& space, int usedWidth,
                                                                             int usedHeight)
{
    const int right = space.x + usedWidth, bottom = space.y + usedHeight;
    const int widthBeside = space.width - usedWidth, heightBelow = space.height - usedHeight;

    // The corner to the right of the rectangle and below it belongs either to the part beside it, or to the one below.
    const PackRect beside{.x = right, .y = space.y, .width = widthBeside, .height = usedHeight};
    const PackRect below{.x = space.x, .y = bottom, .width = usedWidth, .height = heightBelow};
    const PackRect besideWithCorner{.x = right, .y = space.y, .width = widthBeside, .height = space.height};
    const PackRect belowWithCorner{.x = space.x, .y = bottom, .width = space.width, .height = heightBelow};
    const bool isCornerBeside =
        std::max(below.Area(), besideWithCorner.Area()) > std::max(beside.Area(), belowWithCorner.Area());
    const PackRect& withCorner = isCornerBeside ? besideWithCorner : belowWithCorner;
    const PackRect& withoutCorner = isCornerBeside ? below : beside;
    return withCorner.Area() >= withoutCorner.Area() ? std::pair(withCorner, withoutCorner)
                                                     : std::pair(withoutCorner, withCorner);
}

// Places the rectangle in the top left corner of the node's space. The remaining space becomes two new nodes: the
// larger part is the left one, which is filled first.
void RectPacker::Place(PackRect& rect, int nodeIndex, int gap)
{
    const auto [largerPart, smallerPart] = DivideRest(nodes[nodeIndex], rect.width + gap, rect.height + gap);
    PackRect& node = nodes[nodeIndex];
    node.width = rect.width;
    node.height = rect.height;
    node.id = rect.id;
    node.rotated = rect.rotated;
    node.left = int(nodes.size());
    node.right = node.left + 1;
    nodes.push_back(largerPart);   // may move all nodes, so don't use `node` from here on
    nodes.push_back(smallerPart);

    rect.packed = true;
    ++packedCount;
}

// Appends four numbers for each rectangle in this node and below it, as Pack returns them: index, x, y and rotation.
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
