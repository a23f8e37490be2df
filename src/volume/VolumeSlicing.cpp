#include "volume/VolumeSlicing.h"

#include "gl/mesh/BoxCorners.h"

#include <vtkBoundingBox.h>

#include <algorithm>
#include <cmath>

namespace osmara {
namespace {

// Pairs of indices into BoxCorners.
constexpr int Edges[12][2] = {{0, 1}, {0, 2}, {0, 3}, {4, 7}, {5, 7}, {6, 7},
                              {1, 4}, {1, 5}, {2, 4}, {2, 6}, {3, 5}, {3, 6}};

// Returns the points where the plane at this depth crosses the edges of the box, sorted around their middle. `corners`
// are in the space of the eye, where z is the depth.
std::vector<glm::dvec4> FindCrossSection(const BoxCorners& corners, double depth)
{
    std::vector<glm::dvec4> points;
    glm::dvec4 middle(0);
    for (const auto& [from, to] : Edges) {
        const glm::dvec4 &start = corners[from], &end = corners[to];
        if (start.z == end.z)
            continue;
        const double fraction = (depth - start.z) / (end.z - start.z);
        if (fraction < 0 || fraction > 1)
            continue;
        points.push_back(start + fraction * (end - start));
        middle += points.back();
    }
    middle /= static_cast<double>(std::max<size_t>(points.size(), 1));
    const auto angle = [&](const glm::dvec4& point) { return std::atan2(point.y - middle.y, point.x - middle.x); };
    std::sort(points.begin(), points.end(), [&](const auto& a, const auto& b) { return angle(a) < angle(b); });
    return points;
}

}

// Divides the polygon into triangles that all begin at its first corner.
static void AppendTriangles(const std::vector<glm::dvec4>& polygon, const glm::dmat4& boxFromEye,
                            std::vector<glm::vec4>& vertices)
{
    for (size_t i = 2; i < polygon.size(); ++i)
        for (const glm::dvec4& point : {polygon[0], polygon[i - 1], polygon[i]})
            vertices.emplace_back(boxFromEye * point);
}

// The depths of the corners of a box that are nearest to the eye and farthest from it.
struct CornerDepths {
    double nearest, farthest;
};

// `corners` are in the space of the eye, where z is the depth. What counts is the distance, not the sign of z: the eye
// may be inside the box, with corners in front of it and behind it.
static CornerDepths FindDepths(const BoxCorners& corners)
{
    const auto isNearer = [](const glm::dvec4& a, const glm::dvec4& b) { return std::abs(a.z) < std::abs(b.z); };
    const auto [nearest, farthest] = std::minmax_element(corners.begin(), corners.end(), isNearer);
    return {nearest->z, farthest->z};
}

// Cuts the box into slices that face the viewer, about one for every two millimetres of its diagonal, the farthest
// first. `eyeFromBox` maps the box to the space of the eye. The slices are in the box's space; there are none for an
// infinite or huge box.
ViewSlices MakeViewSlices(const vtkBoundingBox& box, const glm::dmat4& eyeFromBox)
{
    constexpr double slicesPerMm = 0.5;
    constexpr double maxCount = 1e5;   // 200 metres: no scan, but a placement with a mistake
    const double count = slicesPerMm * box.GetDiagonalLength() + 1;
    if (!std::isfinite(count) || count > maxCount)
        return {};

    BoxCorners corners = BoundingBoxCorners(box);
    for (glm::dvec4& corner : corners)
        corner = eyeFromBox * corner;
    const auto [nearest, farthest] = FindDepths(corners);
    const double spacing = (farthest - nearest) / count;

    ViewSlices slices;
    const glm::dmat4 boxFromEye = glm::inverse(eyeFromBox);
    for (int slice = 1; slice < count + 1; ++slice) {   // slice 0 would only touch the box
        const double depth = farthest - slice * spacing;
        AppendTriangles(FindCrossSection(corners, depth), boxFromEye, slices.vertices);
        slices.planeEnds.push_back(static_cast<int>(slices.vertices.size()));
    }
    return slices;
}

}
