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

// Places the largest rectangle that fits into this free space, if any, and then fills the two parts that remain of it.
void RectPacker::Fill(int node, bool allowRotation, int gap)
{
    const std::optional<int> rectIndex = FindLargestThatFits(node, allowRotation, gap);
    if (!rectIndex)
        return;
    PackRect& rect = rects[*rectIndex];
    const bool mustBeRotated = !Fits(node, rect.width, rect.height, gap);
    if (mustBeRotated) {
        std::swap(rect.width, rect.height);
        rect.rotated = true;
    }
    Place(rect, node, gap);   // also makes the two nodes for the remaining parts
    Fill(nodes[node].left, allowRotation, gap);
    Fill(nodes[node].right, allowRotation, gap);
}

// Divides what remains beside and below a rectangle in the top left corner of the space, so that one part is as large
// as possible. Returns this part first.
std::pair<RectPacker::PackRect, RectPacker::PackRect> RectPacker::DivideRest(const PackRect& space, int usedWidth,
                                                                             int usedHeight)
{
    const int right = space.x + usedWidth, bottom = space.y + usedHeight;
    const int widthBeside = space.width - usedWidth, heightBelow = space.height - usedHeight;
    const auto largerFirst = [](const PackRect& a, const PackRect& b) {
        return a.Area() >= b.Area() ? std::pair(a, b) : std::pair(b, a);
    };

    // Either the part beside the rectangle reaches down to the bottom of the space ...
    const PackRect highBeside{.x = right, .y = space.y, .width = widthBeside, .height = space.height};
    const PackRect narrowBelow{.x = space.x, .y = bottom, .width = usedWidth, .height = heightBelow};
    const auto dividedDownwards = largerFirst(highBeside, narrowBelow);

    // ... or the part below it reaches to the right end.
    const PackRect wideBelow{.x = space.x, .y = bottom, .width = space.width, .height = heightBelow};
    const PackRect lowBeside{.x = right, .y = space.y, .width = widthBeside, .height = usedHeight};
    const auto dividedAcross = largerFirst(wideBelow, lowBeside);

    return dividedDownwards.first.Area() > dividedAcross.first.Area() ? dividedDownwards : dividedAcross;
}

// Places the rectangle in the top left corner of the node's free space. The node then stands for the rectangle, and
// what remains of the space becomes two new nodes: the larger part is the left one, which is filled first.
void RectPacker::Place(PackRect& rect, int nodeIndex, int gap)
{
    const PackRect space = nodes[nodeIndex];
    const auto [largerPart, smallerPart] = DivideRest(space, rect.width + gap, rect.height + gap);
    const int left = int(nodes.size()), right = left + 1;
    nodes.push_back(largerPart);
    nodes.push_back(smallerPart);
    nodes[nodeIndex] = {.x = space.x,
                        .y = space.y,
                        .width = rect.width,
                        .height = rect.height,
                        .id = rect.id,
                        .left = left,
                        .right = right,
                        .rotated = rect.rotated};
    rect.packed = true;
    ++packedCount;
}

// Appends four numbers for each rectangle in this node and below it, as Pack returns them: index, x, y and rotation.
void RectPacker::Collect(int node, std::vector<int>& packedRects) const
{
    const PackRect& packed = nodes[node];
    const bool isFreeSpace = packed.id < 0;   // and so has no nodes below it
    if (isFreeSpace)
        return;
    packedRects.insert(packedRects.end(), {packed.id, packed.x, packed.y, packed.rotated});
    Collect(packed.left, packedRects);
    Collect(packed.right, packedRects);
}

}
