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

// How far each plane is from the next, along their normal.
std::vector<double> FindPlaneGaps(const std::vector<Contour>& contours);

// A slab for each plane, from the offset to offset + thickness along the normal, and then placed by the matrix. Inside
// is what lies in an odd number of the plane's contours. Each slab is a closed surface of its own; two that would
// overlap meet halfway. Empties the list. Never null, but without geometry when nothing is enclosed.
//
// The skin is what is seen of the slabs from outside, without the parts of their lids that lie on one another. It is
// only to be drawn: it has no inside that could be asked for.
std::shared_ptr<ComplexObject> ExtrudeContours(std::vector<Contour>& contours, double thickness, double offset,
                                               const glm::dmat4& matrix,
                                               std::shared_ptr<ComplexObject>* skin = nullptr);

}
