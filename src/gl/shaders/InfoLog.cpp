#include "gl/shaders/InfoLog.h"

#include <GL/glew.h>

namespace osmara {
namespace {

String Read(unsigned object, PFNGLGETSHADERIVPROC getNumber, PFNGLGETSHADERINFOLOGPROC getText)
{
    int length = 0;   // with the NUL at the end
    getNumber(object, GL_INFO_LOG_LENGTH, &length);
    if (length < 2)
        return {};
    String text(size_t(length), '\0');
    getText(object, length, nullptr, text.data());
    return text.c_str();
}

}

String ShaderInfoLog(unsigned shader)
{
    return Read(shader, glGetShaderiv, glGetShaderInfoLog);
}
String ProgramInfoLog(unsigned program)
{
    return Read(program, glGetProgramiv, glGetProgramInfoLog);
}

}
