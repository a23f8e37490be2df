#include "vr/VRDocument.h"

namespace osmara {

void VRDocument::BuildScene() {}

}
