#include "gl/shaders/glShader.h"

#include "foundation/Log.h"
#include "gl/shaders/Linking.h"

#include <GL/glew.h>

namespace osmara {

// Compiles and links the program. Returns false if that fails; the log then contains the driver's message and the text
// of the stage. Stages without text are left out.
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
        const bool hasText = stage.text.size() > 1;   // a single character is no shader
        if (!hasText)
            continue;
        const ShaderName shader(glCreateShader(stage.type));
        if (!CompileStage(shader, stage.text)) {
            Log(stage.label + String(" Shader Error: ") + stage.text.NumberLines() + "\n");
            ReportError(ShaderInfoLog(shader));
            return false;
        }
        glAttachShader(program, shader);   // the program then keeps the shader alive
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

// The result is never null, but it may not be linked.
std::shared_ptr<glShader> MakeGLShader(const String& vertex, const String& geometry, const String& fragment)
{
    const auto shader = std::make_shared<glShader>();
    shader->Compile(InsertLineBreaks(vertex), InsertLineBreaks(geometry), InsertLineBreaks(fragment));
    return shader;
}

}
