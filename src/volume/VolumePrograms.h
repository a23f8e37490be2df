#pragma once

#include "foundation/String.h"

#include <memory>

namespace osmara {

class Shader;

// A program of the shader library that can draw; empty otherwise, which is logged once for each name.
std::shared_ptr<Shader> FindVolumeProgram(const String& name);

}
