#include "gl/shaders/Linking.h"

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

bool CompileStage(unsigned shader, const String& text)
{
    const char* const begin = text.c_str();
    glShaderSource(shader, 1, &begin, nullptr);
    glCompileShader(shader);
    int compiled = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
    return compiled;
}
bool LinkProgram(unsigned program)
{
    glLinkProgram(program);
    int linked = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &linked);
    return linked;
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
