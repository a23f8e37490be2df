#include "gl/text/RectPacker.h"

#include <algorithm>

namespace osmara {

void RectPacker::Pack(const std::vector<int>& sizes, std::vector<std::vector<int>>& result, int binSize,
                      bool allowRotation, int gap)
{
    rects.clear();
    nodes.clear();
    result.clear();
    packedCount = 0;
    for (size_t i = 0; i + 1 < sizes.size(); i += 2) {
        if (std::max(sizes[i], sizes[i + 1]) + gap > binSize)
            return;   // no bin would ever hold it
        PackRect rect;
        rect.width = sizes[i];
        rect.height = sizes[i + 1];
        rect.id = int(i / 2);
        rects.push_back(rect);
    }
    std::stable_sort(rects.begin(), rects.end(),
                     [](const PackRect& a, const PackRect& b) { return a.width * a.height > b.width * b.height; });

    while (packedCount < int(rects.size())) {
        PackRect root;
        root.width = root.height = binSize;
        const int bin = int(nodes.size());
        nodes.push_back(root);
        Fill(bin, allowRotation, gap);
        Collect(bin, result.emplace_back());
    }
}

void RectPacker::Fill(int node, bool allowRotation, int gap)
{
    while (true) {
        const auto fits = [&](int width, int height) {
            return nodes[node].width >= width + gap && nodes[node].height >= height + gap;
        };
        const auto rect = std::find_if(rects.begin(), rects.end(), [&](const PackRect& r) {
            return !r.packed && (fits(r.width, r.height) || (allowRotation && fits(r.height, r.width)));
        });
        if (rect == rects.end())
            return;
        if (!fits(rect->width, rect->height)) {
            std::swap(rect->width, rect->height);
            rect->rotated = !rect->rotated;
        }
        ++packedCount;
        Split(node, int(rect - rects.begin()), gap);
        Fill(nodes[node].left, allowRotation, gap);
        node = nodes[node].right;
    }
}

// Divides the space beside and below the rectangle in two, so that one piece is as large as possible. This piece is
// filled first.
void RectPacker::Split(int node, int rectIndex, int gap)
{
    PackRect& rect = rects[rectIndex];
    const PackRect space = nodes[node];
    const int width = rect.width + gap, height = rect.height + gap;
    const auto area = [](int x, int y, int w, int h) {
        PackRect piece;
        piece.x = x;
        piece.y = y;
        piece.width = w;
        piece.height = h;
        return piece;
    };
    const auto size = [](const PackRect& piece) { return piece.width * piece.height; };

    const PackRect below = area(space.x, space.y + height, width, space.height - height);
    const PackRect besideToTheEnd = area(space.x + width, space.y, space.width - width, space.height);
    const PackRect beside = area(space.x + width, space.y, space.width - width, height);
    const PackRect belowToTheEnd = area(space.x, space.y + height, space.width, space.height - height);
    const bool cutDown = std::max(size(below), size(besideToTheEnd)) > std::max(size(beside), size(belowToTheEnd));
    const PackRect& first = cutDown ? below : beside;
    const PackRect& second = cutDown ? besideToTheEnd : belowToTheEnd;
    const bool secondIsLarger = size(second) >= size(first);

    nodes[node].left = int(nodes.size());
    nodes[node].right = nodes[node].left + 1;
    nodes[node].width = rect.width;
    nodes[node].height = rect.height;
    nodes[node].id = rect.id;
    nodes[node].rotated = rect.rotated;
    rect.packed = true;
    nodes.push_back(secondIsLarger ? second : first);
    nodes.push_back(secondIsLarger ? first : second);
}

void RectPacker::Collect(int node, std::vector<int>& packedRects) const
{
    for (; node >= 0 && nodes[node].id >= 0; node = nodes[node].right) {
        const PackRect& placed = nodes[node];
        packedRects.insert(packedRects.end(), {placed.id, placed.x, placed.y, placed.rotated});
        Collect(placed.left, packedRects);
    }
}

}
