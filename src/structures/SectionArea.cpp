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

PixelArea FindSectionArea(vtkBoundingBox box)
{
    glm::dmat4 modelView, projection;
    int viewport[4];
    glGetDoublev(GL_MODELVIEW_MATRIX, glm::value_ptr(modelView));
    glGetDoublev(GL_PROJECTION_MATRIX, glm::value_ptr(projection));
    glGetIntegerv(GL_VIEWPORT, viewport);
    const PixelArea everything{viewport[0], viewport[1], viewport[2], viewport[3]};

    const ElementShaderState& state = CurrentElementShaderState;
    if (state.displacementGrid) {
        const glm::dvec3 pushMm = state.displacementGrid.largestDisplacement * state.volumeSize;
        box.Inflate(pushMm.x, pushMm.y, pushMm.z);
    }
    const glm::dvec3 normal(state.cutPlane.normal);
    std::array<glm::dvec3, 8> corners;
    std::array<double, 8> distances;
    for (int i = 0; i < 8; ++i) {
        glm::dvec4 corner(0, 0, 0, 1);
        box.GetCorner(i, &corner[0]);
        corners[i] = glm::dvec3(state.alignmentMatrix * corner);
        distances[i] = glm::dot(corners[i] - glm::dvec3(state.cutPlane.point), normal);
    }

    // The plane meets the box in a polygon, whose corners lie on the box's edges.
    glm::dvec2 low(HUGE_VAL), high(-HUGE_VAL);
    const glm::dmat4 onScreen = projection * modelView;
    for (int a = 0; a < 8; ++a)
        for (int b = a + 1; b < 8; ++b) {
            if (std::popcount(unsigned(a ^ b)) != 1 || (distances[a] < 0) == (distances[b] < 0))
                continue;
            const double t = distances[a] / (distances[a] - distances[b]);
            const glm::dvec4 projected = onScreen * glm::dvec4(glm::mix(corners[a], corners[b], t), 1);
            if (!(projected.w > 0))
                return everything;
            const glm::dvec2 position = glm::dvec2(projected) / projected.w;
            low = glm::min(low, position);
            high = glm::max(high, position);
        }
    if (!(low.x <= high.x))
        return {};

    const auto pixel = [&](double position, int axis) {
        return viewport[axis] + std::clamp((position + 1) / 2, 0.0, 1.0) * viewport[axis + 2];
    };
    const int x = int(std::floor(pixel(low.x, 0))) - 1, y = int(std::floor(pixel(low.y, 1))) - 1;
    return PixelArea{x, y, int(std::ceil(pixel(high.x, 0))) + 1 - x, int(std::ceil(pixel(high.y, 1))) + 1 - y};
}

}
