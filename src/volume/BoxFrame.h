#pragma once

#include "gl/mesh/BoxCorners.h"
#include "gl/mesh/ComplexObject.h"

namespace osmara {

// The name of the elements whose meshes are such frames. Lists of structures leave out all elements of this name.
inline constexpr const char* BoxFrameName = "Bounding Box";

// The twelve edges of a box as one mesh of tubes, a millimetre thick.
std::shared_ptr<ComplexObject> MakeBoxFrame(const BoxCorners& corners);

}
