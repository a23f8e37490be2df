#pragma once

#include "gl/mesh/ComplexObject.h"

namespace osmara {

// Fills an outline that lies roughly in a plane and gives it a thickness, half of it on either side of that plane.
// Null when the outline encloses nothing.
std::shared_ptr<ComplexObject> MakeRegionSolid(std::vector<glm::dvec3> outline, double thicknessMm);

}
