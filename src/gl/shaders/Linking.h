#pragma once

#include "foundation/String.h"

namespace osmara {

// How every program comes from its texts, whoever owns it: compile each stage, attach it, link. Both tell whether it
// worked.
bool CompileStage(unsigned shader, const String& text);
bool LinkProgram(unsigned program);

// What the driver has to say of one that did not.
String ShaderInfoLog(unsigned shader);
String ProgramInfoLog(unsigned program);

}
