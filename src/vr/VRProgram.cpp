#include "vr/VRProgram.h"

#include "foundation/Log.h"
#include "gl/shaders/CurrentProgram.h"
#include "gl/shaders/InfoLog.h"
#include "vr/VRSettings.h"

#include <GL/glew.h>
#include <cstdarg>
#include <cstdio>

namespace osmara {

void VRLog(const char* format, ...)
{
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    Log(text, VRPrintToConsole);
}

static void LogProgramInfo(unsigned shader, unsigned program)
{
    const String info = shader ? ShaderInfoLog(shader) : String();
    Log("Shader Error: " + (info.empty() ? ProgramInfoLog(program) : info) + "\n");
}

ProgramName CompileVRProgram(const char* name, const String& vertexSource, const String& fragmentSource)
{
    ProgramName program;
    program.Create();
    const struct {
        GLenum type;
        const char *label, *source;
    } stages[] = {{GL_VERTEX_SHADER, "vertex", vertexSource.c_str()},
                  {GL_FRAGMENT_SHADER, "fragment", fragmentSource.c_str()}};
    int succeeded = 0;
    for (const auto& stage : stages) {
        const ShaderName shader(glCreateShader(stage.type));
        glShaderSource(shader, 1, &stage.source, nullptr);
        glCompileShader(shader);
        glGetShaderiv(shader, GL_COMPILE_STATUS, &succeeded);
        if (!succeeded) {
            VRLog("%s - Unable to compile %s shader %u!\n", name, stage.label, unsigned(shader));
            LogProgramInfo(shader, program);
            return {};
        }
        glAttachShader(program, shader);
    }

    glLinkProgram(program);
    glGetProgramiv(program, GL_LINK_STATUS, &succeeded);
    if (!succeeded) {
        LogProgramInfo(0, program);
        VRLog("%s - Error linking program %u!\n", name, unsigned(program));
        return {};
    }
    UseProgram(program);   // some drivers finish their work only now, and the first frame shall not wait for it
    UseProgram(0);
    return program;
}

}
