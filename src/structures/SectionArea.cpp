#include "structures/SectionArea.h"

#include "structures/ElementShaders.h"

#include <GL/glew.h>
#include <glm/gtc/type_ptr.hpp>
#include <vtkBoundingBox.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

namespace osmara {

// Transforms the box's corners to the view's space. The bits of a corner's index are its x, y and z.
static std::array<glm::dvec3, 8> PlaceCorners(const vtkBoundingBox& box, const glm::dmat4& placement)
{
    std::array<glm::dvec3, 8> corners;
    for (int i = 0; i < 8; ++i) {
        glm::dvec4 corner(0, 0, 0, 1);
        box.GetCorner(i, &corner[0]);
        corners[i] = glm::dvec3(placement * corner);
    }
    return corners;
}

// Returns the part of the viewport in which the cut plane may cross a structure within `box`, which is in the
// structure's own space. Reads the current OpenGL matrices.
PixelArea FindSectionArea(vtkBoundingBox box)
{
    glm::dmat4 modelView, projection;
    int viewport[4];   // x, y, width, height
    glGetDoublev(GL_MODELVIEW_MATRIX, glm::value_ptr(modelView));
    glGetDoublev(GL_PROJECTION_MATRIX, glm::value_ptr(projection));
    glGetIntegerv(GL_VIEWPORT, viewport);
    const PixelArea wholeViewport{viewport[0], viewport[1], viewport[2], viewport[3]};

    // A grid may move the structure's surface out of its box.
    const ElementShaderState& state = CurrentElementShaderState;
    if (state.displacementGrid) {
        const glm::dvec3 displacementMm = state.displacementGrid.largestDisplacement * state.volumeSize;
        box.Inflate(displacementMm.x, displacementMm.y, displacementMm.z);
    }

    const std::array<glm::dvec3, 8> corners = PlaceCorners(box, state.alignmentMatrix);
    std::array<double, 8> distances;   // to the cut plane, with a sign
    for (int i = 0; i < 8; ++i)
        distances[i] = glm::dot(corners[i] - glm::dvec3(state.cutPlane.point), glm::dvec3(state.cutPlane.normal));

    // The plane crosses the box in a polygon, whose corners are on the box's edges. Finds the rectangle around it, in
    // OpenGL's normalised device coordinates: from -1 to 1 across the viewport.
    glm::dvec2 low(HUGE_VAL), high(-HUGE_VAL);
    const glm::dmat4 clipFromView = projection * modelView;
    for (int a = 0; a < 8; ++a)
        for (int b = a + 1; b < 8; ++b) {
            const bool isEdge = std::popcount(unsigned(a ^ b)) == 1;   // the corners differ along one axis only
            const bool isCrossed = (distances[a] < 0) != (distances[b] < 0);
            if (!isEdge || !isCrossed)
                continue;
            const double fraction = distances[a] / (distances[a] - distances[b]);
            const glm::dvec3 crossing = glm::mix(corners[a], corners[b], fraction);
            const glm::dvec4 projected = clipFromView * glm::dvec4(crossing, 1);
            const bool isInFrontOfEye = projected.w > 0;
            if (!isInFrontOfEye)
                return wholeViewport;
            const glm::dvec2 position = glm::dvec2(projected) / projected.w;
            low = glm::min(low, position);
            high = glm::max(high, position);
        }
    const bool isCrossed = low.x <= high.x;
    if (!isCrossed)
        return {};

    // Converts to pixels, and adds a margin of one pixel.
    const auto toPixels = [&](double position, int axis) {
        const double fraction = std::clamp((position + 1) / 2, 0.0, 1.0);
        return viewport[axis] + fraction * viewport[axis + 2];
    };
    const int left = int(std::floor(toPixels(low.x, 0))) - 1, right = int(std::ceil(toPixels(high.x, 0))) + 1;
    const int bottom = int(std::floor(toPixels(low.y, 1))) - 1, top = int(std::ceil(toPixels(high.y, 1))) + 1;
    return {.x = left, .y = bottom, .width = right - left, .height = top - bottom};
}

}
