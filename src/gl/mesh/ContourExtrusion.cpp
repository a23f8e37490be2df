#include "gl/mesh/ContourExtrusion.h"

#include "foundation/Log.h"
#include "gl/mesh/ComplexObject.h"
#include "gl/mesh/Prism.h"

#include <glm/glm.hpp>
#include <vtkPolyData.h>

#include <algorithm>
#include <cmath>
#include <map>

namespace osmara {
namespace {

constexpr double SamePlaneMm = 0.0101;   // with room for the last digits of "1.01" - "1.00"

bool IsLevel(const Contour& contour)
{
    constexpr double roundingMm = 0.05;   // files give their points with as few as two decimals
    return std::ranges::all_of(contour,
                               [&](const glm::dvec3& point) { return std::abs(point.z - contour[0].z) < roundingMm; });
}

// Large contours count most. It points along its nearest axis, not against it.
glm::dvec3 FindNormal(const std::vector<Contour>& contours)
{
    if (std::ranges::all_of(contours, IsLevel))
        return {0, 0, 1};
    glm::dvec3 sum(0);
    for (const Contour& contour : contours) {
        glm::dvec3 area(0);
        for (size_t i = 2; i < contour.size(); ++i)
            area += glm::cross(contour[i - 1] - contour[0], contour[i] - contour[0]);
        sum += glm::dot(area, sum) < 0 ? -area : area;
    }
    if (!std::isnormal(glm::length(sum)))
        return {0, 0, 1};
    const double largest =
        std::max({sum.x, sum.y, sum.z}, [](double a, double b) { return std::abs(a) < std::abs(b); });
    return glm::normalize(sum / largest);
}

using Outlines = std::vector<Prism::Outline>;

struct Plane {
    double height;
    Outlines outlines;
    double bottom = 0, top = 0;   // of its slab
};

// From the lowest up, in the frame's coordinates.
std::vector<Plane> SortIntoPlanes(const std::vector<Contour>& contours, const glm::dmat3& frame)
{
    std::multimap<double, Prism::Outline> byHeight;
    for (const Contour& contour : contours) {
        Prism::Outline outline;
        double height = 0;
        for (const glm::dvec3& point : contour) {
            const glm::dvec3 inFrame = point * frame;
            height += inFrame.z / double(contour.size());
            if (outline.empty() || outline.back() != glm::dvec2(inFrame))
                outline.emplace_back(inFrame);
        }
        if (!outline.empty() && std::isfinite(height))
            byHeight.emplace(height, std::move(outline));
    }

    std::vector<Plane> planes;
    for (auto& [height, outline] : byHeight) {
        if (planes.empty() || height - planes.back().height > SamePlaneMm)
            planes.push_back({height, {}});
        planes.back().outlines.push_back(std::move(outline));
    }
    return planes;
}

// Filling outlines takes the square of their edges where those lie all over one another, as only a damaged file has
// them.
bool IsTangled(const Outlines& outlines)
{
    struct Box {
        glm::dvec2 low, high;
    };
    std::vector<Box> edges;
    for (const Prism::Outline& outline : outlines)
        for (size_t i = 0; i < outline.size(); ++i) {
            const glm::dvec2 &from = outline[i], &to = outline[(i + 1) % outline.size()];
            edges.push_back({glm::min(from, to), glm::max(from, to)});
        }
    std::ranges::sort(edges, {}, [](const Box& edge) { return edge.low.x; });

    // Anatomy has one or two meetings an edge, and a few dozen edges abreast.
    const size_t mostMeeting = 10 * edges.size() + 20000, mostAbreast = 100'000'000;
    size_t meeting = 0, abreast = 0;
    for (auto edge = edges.begin(); edge != edges.end(); ++edge) {
        for (auto other = edge + 1; other != edges.end() && other->low.x <= edge->high.x; ++other, ++abreast)
            meeting += other->low.y <= edge->high.y && other->high.y >= edge->low.y;
        if (meeting > mostMeeting || abreast > mostAbreast)
            return true;
    }
    return false;
}

// Slabs that all but touch get the very same height there: no plane slips between.
void FindSlabEnds(std::vector<Plane>& planes, double thickness, double offset)
{
    const auto endTowards = [&](size_t plane, size_t neighbour, double side) {
        const double height = planes[plane].height, half = std::abs(thickness) / 2;
        const bool meet =
            neighbour < planes.size() && std::abs(planes[neighbour].height - height) < 2 * (half + SamePlaneMm);
        return (meet ? (height + planes[neighbour].height) / 2 : height + side * half) + (offset + thickness / 2);
    };
    for (size_t i = 0; i < planes.size(); ++i) {
        planes[i].bottom = endTowards(i, i - 1, -1);
        planes[i].top = endTowards(i, i + 1, 1);
    }
}

// What is bare of the lids. Where two slabs touch, that is what lies in one of them only.
std::vector<Faces> MakeSteps(const std::vector<Plane>& planes)
{
    std::vector<Faces> steps;
    const auto touchesNext = [&](size_t i) { return i + 1 < planes.size() && planes[i].top == planes[i + 1].bottom; };
    for (size_t i = 0; i < planes.size(); ++i) {
        Outlines outlines = planes[i].outlines;
        if (i == 0 || !touchesNext(i - 1))
            steps.push_back(MakeSheet(outlines, planes[i].bottom));
        if (touchesNext(i)) {
            if (outlines == planes[i + 1].outlines)
                continue;
            outlines.insert(outlines.end(), planes[i + 1].outlines.begin(), planes[i + 1].outlines.end());
        }
        if (!IsTangled(outlines))
            steps.push_back(MakeSheet(outlines, planes[i].top));
    }
    return steps;
}

std::shared_ptr<ComplexObject> MakeMesh(std::vector<Faces> parts, const glm::dmat4& matrix)
{
    for (Faces& part : parts)
        part.Transform(matrix);
    const auto polyData = FacesToPolyData(parts);
    parts.clear();
    return std::make_shared<ComplexObject>(polyData, true);
}

}

std::vector<double> FindPlaneGaps(const std::vector<Contour>& contours)
{
    const std::vector<Plane> planes = SortIntoPlanes(contours, FrameAround(FindNormal(contours)));
    std::vector<double> gaps;
    for (size_t i = 1; i < planes.size(); ++i)
        gaps.push_back(planes[i].height - planes[i - 1].height);
    return gaps;
}

std::shared_ptr<ComplexObject> ExtrudeContours(std::vector<Contour>& contours, double thickness, double offset,
                                               const glm::dmat4& matrix, std::shared_ptr<ComplexObject>* skin)
{
    const glm::dmat4 frame = FrameAround(FindNormal(contours));
    std::vector<Plane> planes = SortIntoPlanes(contours, frame);
    contours.clear();
    if (const size_t count = std::erase_if(planes, [](const Plane& plane) { return IsTangled(plane.outlines); }))
        Log("Planes whose contours are too tangled to be filled are left out: " + String(count));
    FindSlabEnds(planes, thickness, offset);

    std::vector<Prism> slabs;
    for (const Plane& plane : planes)
        slabs.emplace_back(plane.outlines, Prism::OddCount, plane.bottom, plane.top);
    if (skin) {
        std::vector<Faces> outside = MakeSteps(planes);
        std::ranges::transform(slabs, std::back_inserter(outside), &Prism::Walls);
        *skin = MakeMesh(std::move(outside), matrix * frame);
    }
    return MakeMesh({std::move_iterator(slabs.begin()), std::move_iterator(slabs.end())}, matrix * frame);
}

}
