#include "gl/shaders/CurrentProgram.h"

#include <GL/glew.h>

namespace osmara {

void UseProgram(unsigned program)
{
    CurrentShader = nullptr;
    CurrentProgram = program;
    glUseProgram(program);
}

}
