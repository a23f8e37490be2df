#pragma once

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>

#include <memory>
#include <vector>

namespace osmara {

class ComplexObject;

// A flat outline, which closes itself. The contours of one structure lie in parallel planes, tilted or not; planes
// within a hundredth of a millimetre are one.
using Contour = std::vector<glm::dvec3>;

// The planes, from the lowest up along their normal. The normal points along its nearest axis, not against it.
struct ContourPlanes {
    glm::dvec3 normal{0, 0, 1};
    std::vector<double> heights;
};
ContourPlanes FindPlanes(const std::vector<Contour>& contours);

// The reach of one plane, along the normal.
struct Slab {
    double bottom, top;
};

// A slab for each plane, in the order of FindPlanes, and then placed by the matrix. Inside is what lies in an odd
// number of the plane's contours. Each slab is a closed surface of its own; they may touch, but not overlap. Empties
// the list. Never null, but without geometry when nothing is enclosed.
//
// The skin is what is seen of the slabs from outside, without the parts of their lids that lie on one another. It is
// only to be drawn: it has no inside that could be asked for.
std::shared_ptr<ComplexObject> ExtrudeContours(std::vector<Contour>& contours, const std::vector<Slab>& slabs,
                                               const glm::dmat4& matrix,
                                               std::shared_ptr<ComplexObject>* skin = nullptr);

}
