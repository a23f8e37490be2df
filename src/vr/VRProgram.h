#pragma once

#include "foundation/String.h"
#include "gl/GLName.h"

namespace osmara {

// The two numbers are those of files in resources/text. Returns 0 after a failure.
ProgramName CompileVRProgram(const char* name, uint16_t vertexFile, uint16_t fragmentFile);

[[gnu::format(printf, 1, 2)]] void VRLog(const char* format, ...);

}
