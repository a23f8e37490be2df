#pragma once

#include "foundation/String.h"

namespace osmara {

// What the driver has to say of a shader that did not compile or a program that did not link.
String ShaderInfoLog(unsigned shader);
String ProgramInfoLog(unsigned program);

}
