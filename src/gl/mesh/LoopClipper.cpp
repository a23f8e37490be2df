#include "gl/mesh/LoopClipper.h"

#include <glm/glm.hpp>

#include <algorithm>
#include <numeric>

namespace osmara {
namespace {

// A stretch of a loop above the line, from one crossing to the next. Arc i has the ends 2 i and 2 i + 1.
using Arc = std::vector<glm::dvec2>;

// Adds the loop's arcs, or takes the loop whole.
void CutLoop(const SliceLoop& loop, const glm::dvec3& line, std::vector<Arc>& arcs, SliceLoops& whole)
{
    const auto heightAt = [&](size_t i) { return glm::dot(line, glm::dvec3(loop.points[i % loop.points.size()], 1)); };
    size_t below = 0;
    while (below < loop.points.size() && heightAt(below) > 0)
        ++below;
    if (below == loop.points.size())
        return whole.push_back(loop);
    for (size_t i = below; i < below + loop.points.size(); ++i) {
        const double height = heightAt(i), next = heightAt(i + 1);
        const glm::dvec2 &from = loop.points[i % loop.points.size()], &to = loop.points[(i + 1) % loop.points.size()];
        if (height <= 0 && next > 0)
            arcs.emplace_back();
        if ((height > 0) != (next > 0))
            arcs.back().push_back(glm::mix(from, to, height / (height - next)));
        if (next > 0)
            arcs.back().push_back(to);
    }
}

// Along the line the inside lies between the first end and the second, between the third and the fourth, and so on.
std::vector<size_t> PairEnds(const std::vector<Arc>& arcs, const glm::dvec3& line)
{
    std::vector<size_t> order(2 * arcs.size()), partners(order.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, [&](size_t end) {
        const glm::dvec2 place = end % 2 ? arcs[end / 2].back() : arcs[end / 2].front();
        return place.y * line.x - place.x * line.y;
    });
    for (size_t i = 0; i < order.size(); ++i)
        partners[order[i]] = order[i ^ 1];
    return partners;
}

}

SliceLoops KeepAbove(const SliceLoops& loops, const glm::dvec3& line)
{
    SliceLoops kept;
    std::vector<Arc> arcs;
    for (const SliceLoop& loop : loops)
        CutLoop(loop, line, arcs, kept);
    const std::vector<size_t> partners = PairEnds(arcs, line);
    std::vector<bool> isUsed(arcs.size());
    for (size_t first = 0; first < arcs.size(); ++first) {
        SliceLoop joined;
        for (size_t end = 2 * first; !isUsed[end / 2]; end = partners[end ^ 1]) {
            isUsed[end / 2] = true;
            Arc& arc = arcs[end / 2];
            if (end % 2)
                std::ranges::reverse(arc);
            joined.points.insert(joined.points.end(), arc.begin(), arc.end());
        }
        if (!joined.points.empty())
            kept.push_back(std::move(joined));
    }
    return kept;
}

}
