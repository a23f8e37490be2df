#include "gl/shaders/glShader.h"

#include "foundation/Log.h"
#include "gl/shaders/Linking.h"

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
        if (!CompileStage(shader, stage.text)) {
            Log(stage.label + String(" Shader Error: ") + stage.text.NumberLines() + "\n");
            ReportError(ShaderInfoLog(shader));
            return false;
        }
        glAttachShader(program, shader);
    }

    linked = LinkProgram(program);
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
