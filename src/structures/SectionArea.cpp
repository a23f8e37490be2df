#include "structures/SectionArea.h"

#include "structures/ElementShaders.h"

#include <GL/glew.h>
#include <glm/gtc/type_ptr.hpp>
#include <vtkBoundingBox.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <optional>
#include <vector>

namespace osmara {

namespace {

using Corners = std::array<glm::dvec3, 8>;   // the bits of a corner's index are its x, y and z

// A rectangle in OpenGL's normalised device coordinates: from -1 to 1 across the viewport.
struct DeviceRectangle {
    glm::dvec2 low{HUGE_VAL}, high{-HUGE_VAL};
};

// Returns the corners in the view's space, which is that of the cut plane.
Corners PlaceCorners(const vtkBoundingBox& box, const glm::dmat4& viewFromBox)
{
    Corners corners;
    for (int i = 0; i < 8; ++i) {
        glm::dvec4 corner(0, 0, 0, 1);
        box.GetCorner(i, &corner[0]);
        corners[i] = glm::dvec3(viewFromBox * corner);
    }
    return corners;
}

// The plane crosses the box in a polygon, whose corners are on the box's edges. Returns these; none if it misses the
// box.
std::vector<glm::dvec3> CutEdges(const Corners& corners, const CuttingPlane& plane)
{
    std::array<double, 8> distances;   // to the plane, with a sign
    for (int i = 0; i < 8; ++i)
        distances[i] = glm::dot(corners[i] - glm::dvec3(plane.point), glm::dvec3(plane.normal));

    std::vector<glm::dvec3> crossings;
    for (int a = 0; a < 8; ++a)
        for (int b = a + 1; b < 8; ++b) {
            const bool isEdge = std::popcount(unsigned(a ^ b)) == 1;   // the corners differ along one axis only
            const bool isCrossed = (distances[a] < 0) != (distances[b] < 0);
            if (isEdge && isCrossed)
                crossings.push_back(glm::mix(corners[a], corners[b], distances[a] / (distances[a] - distances[b])));
        }
    return crossings;
}

// Returns the rectangle around the points on the screen; nullopt if one of them is behind the eye, where it has no
// position on the screen.
std::optional<DeviceRectangle> FindRectangleAround(const std::vector<glm::dvec3>& points,
                                                   const glm::dmat4& clipFromView)
{
    DeviceRectangle rectangle;
    for (const glm::dvec3& point : points) {
        const glm::dvec4 projected = clipFromView * glm::dvec4(point, 1);
        const bool isInFrontOfEye = projected.w > 0;
        if (!isInFrontOfEye)
            return std::nullopt;
        const glm::dvec2 position = glm::dvec2(projected) / projected.w;
        rectangle.low = glm::min(rectangle.low, position);
        rectangle.high = glm::max(rectangle.high, position);
    }
    return rectangle;
}

// Adds a margin of one pixel, so that rounding cuts nothing off.
PixelArea ToPixels(const DeviceRectangle& rectangle, const PixelArea& viewport)
{
    const auto fractionOf = [](double position) { return std::clamp((position + 1) / 2, 0.0, 1.0); };
    const auto toX = [&](double position) { return viewport.x + fractionOf(position) * viewport.width; };
    const auto toY = [&](double position) { return viewport.y + fractionOf(position) * viewport.height; };
    const int left = int(std::floor(toX(rectangle.low.x))) - 1, right = int(std::ceil(toX(rectangle.high.x))) + 1;
    const int bottom = int(std::floor(toY(rectangle.low.y))) - 1, top = int(std::ceil(toY(rectangle.high.y))) + 1;
    return {.x = left, .y = bottom, .width = right - left, .height = top - bottom};
}

}

static PixelArea GetCurrentViewport()
{
    int values[4];   // x, y, width, height
    glGetIntegerv(GL_VIEWPORT, values);
    return {values[0], values[1], values[2], values[3]};
}

glm::dmat4 GetCurrentClipFromView()
{
    glm::dmat4 modelView, projection;
    glGetDoublev(GL_MODELVIEW_MATRIX, glm::value_ptr(modelView));
    glGetDoublev(GL_PROJECTION_MATRIX, glm::value_ptr(projection));
    return projection * modelView;
}

// Returns a box that contains the structure even after a grid has moved its surface.
static vtkBoundingBox ExtendByDisplacement(vtkBoundingBox box, const ElementShaderState& state)
{
    if (state.displacementGrid) {
        const glm::dvec3 displacementMm = state.displacementGrid.largestDisplacement * state.volumeSize;
        box.Inflate(displacementMm.x, displacementMm.y, displacementMm.z);
    }
    return box;
}

// Returns the part of the viewport in which the cut plane may cross a structure within `box`, which is in the
// structure's own space. Call this while OpenGL's matrices and CurrentElementShaderState are those for the structure.
PixelArea FindSectionArea(vtkBoundingBox box)
{
    const ElementShaderState& state = CurrentElementShaderState;
    const Corners corners = PlaceCorners(ExtendByDisplacement(box, state), state.alignmentMatrix);
    const std::vector<glm::dvec3> crossings = CutEdges(corners, state.cutPlane);
    if (crossings.empty())
        return {};
    const PixelArea viewport = GetCurrentViewport();
    const auto rectangle = FindRectangleAround(crossings, GetCurrentClipFromView());
    return rectangle ? ToPixels(*rectangle, viewport) : viewport;   // all of it if a part is behind the eye
}

}
