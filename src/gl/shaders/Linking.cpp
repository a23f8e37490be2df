#include "gl/shaders/Linking.h"

#include <GL/glew.h>

namespace osmara {

// Returns the driver's messages about a shader or a program. The two functions must be those for its kind.
static String ReadInfoLog(unsigned object, PFNGLGETSHADERIVPROC getNumber, PFNGLGETSHADERINFOLOGPROC getText)
{
    int bytes = 0;   // with the NUL at the end
    getNumber(object, GL_INFO_LOG_LENGTH, &bytes);
    const bool isEmpty = bytes < 2;
    if (isEmpty)
        return {};
    String text(size_t(bytes), '\0');
    getText(object, bytes, nullptr, text.data());
    return text.c_str();   // without the NUL
}

bool CompileStage(unsigned shader, const String& text)
{
    constexpr int textCount = 1;
    const char* const firstCharacter = text.c_str();
    const int* const untilNul = nullptr;   // instead of the text's length
    glShaderSource(shader, textCount, &firstCharacter, untilNul);
    glCompileShader(shader);
    int isCompiled = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    return isCompiled;
}

bool LinkProgram(unsigned program)
{
    glLinkProgram(program);
    int isLinked = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    return isLinked;
}

String InsertLineBreaks(const String& source)
{
    return source.ReplaceAll(";", ";\n\t").ReplaceAll("{", "\n{\n\t").ReplaceAll("}", "\n}\n\t");
}

String ShaderInfoLog(unsigned shader)
{
    return ReadInfoLog(shader, glGetShaderiv, glGetShaderInfoLog);
}

String ProgramInfoLog(unsigned program)
{
    return ReadInfoLog(program, glGetProgramiv, glGetProgramInfoLog);
}

}
