#include "gl/shaders/glShader.h"

#include "foundation/Log.h"
#include "gl/shaders/InfoLog.h"

#include <GL/glew.h>

namespace osmara {

bool glShader::Compile(const String& vertex, const String& geometry, const String& fragment)
{
    linked = false;
    program.Create();
    const struct {
        GLenum type;
        const char* label;
        const String& text;
    } stages[] = {{GL_VERTEX_SHADER, "Vert", vertex},
                  {GL_GEOMETRY_SHADER, "Geom", geometry},
                  {GL_FRAGMENT_SHADER, "Frag", fragment}};
    for (const auto& stage : stages) {
        if (stage.text.size() < 2)
            continue;
        const ShaderName shader(glCreateShader(stage.type));
        const char* const begin = stage.text.data();
        const int length = int(stage.text.size());
        glShaderSource(shader, 1, &begin, &length);
        glCompileShader(shader);
        int compiled = 0;
        glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
        if (!compiled) {
            Log(stage.label + String(" Shader Error: ") + stage.text.NumberLines() + "\n");
            ReportError(ShaderInfoLog(shader));
            return false;
        }
        glAttachShader(program, shader);
    }

    glLinkProgram(program);
    int status = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &status);
    linked = status != 0;
    if (!linked)
        ReportError(ProgramInfoLog(program));
    return linked;
}

void glShader::ReportError(const String& driverLog)
{
    lastError = driverLog;
    Log("Shader Error: " + lastError + "\n");
}

std::shared_ptr<glShader> MakeGLShader(const String& vertex, const String& geometry, const String& fragment)
{
    const auto broken = [](const String& text) {
        return text.ReplaceAll(";", ";\n\t").ReplaceAll("{", "\n{\n\t").ReplaceAll("}", "\n}\n\t");
    };
    const auto shader = std::make_shared<glShader>();
    shader->Compile(broken(vertex), broken(geometry), broken(fragment));
    return shader;
}

}
