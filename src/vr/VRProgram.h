#pragma once

#include "foundation/String.h"
#include "gl/GLName.h"

namespace osmara {

ProgramName CompileVRProgram(const char* name, const String& vertexSource,
                             const String& fragmentSource);   // 0 when it fails

[[gnu::format(printf, 1, 2)]] void VRLog(const char* format, ...);

}
