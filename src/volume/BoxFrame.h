#pragma once

#include "gl/mesh/BoxCorners.h"
#include "gl/mesh/ComplexObject.h"

namespace osmara {

// The twelve edges of a box as one mesh of tubes, a millimetre thick.
std::shared_ptr<ComplexObject> MakeBoxFrame(const BoxCorners& corners);

}
