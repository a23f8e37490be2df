#pragma once

#include "foundation/Relaxed.h"

#include <atomic>

namespace osmara {

// The state of the meshes of the template's structures.
inline Relaxed<bool> AreAllMeshesLoaded{false};   // whether all meshes of the body area were loaded
inline std::atomic<int> MeshVersion = 0;          // changes whenever a tool deforms the meshes or resets them

}
