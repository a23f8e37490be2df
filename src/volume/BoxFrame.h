#pragma once

#include "gl/BoxCorners.h"
#include "gl/ComplexObject.h"

namespace osmara {

// The twelve edges of a box as one mesh of tubes, a millimetre thick.
std::shared_ptr<ComplexObject> MakeBoxFrame(const BoxCorners& corners);

}
