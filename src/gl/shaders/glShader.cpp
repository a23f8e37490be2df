#include "gl/shaders/glShader.h"

#include "foundation/Log.h"
#include "gl/shaders/Linking.h"

#include <GL/glew.h>

namespace osmara {

// Compiles and links the program. Returns false if that fails; the log then contains the driver's message and the text
// of the stage.
bool glShader::Compile(const String& vertex, const String& geometry, const String& fragment)
{
    linked = false;
    program.Create();
    const bool areAllCompiled = AttachStage(GL_VERTEX_SHADER, "Vert", vertex) &&
                                AttachStage(GL_GEOMETRY_SHADER, "Geom", geometry) &&
                                AttachStage(GL_FRAGMENT_SHADER, "Frag", fragment);
    if (!areAllCompiled)
        return false;

    linked = LinkProgram(program);
    if (!linked)
        ReportError(ProgramInfoLog(program));
    return linked;
}

// Compiles a stage and attaches it to the program, which then keeps it alive. Returns false if it doesn't compile. A
// stage without text is left out, which is no failure. `label` is its name in the log.
bool glShader::AttachStage(unsigned type, const char* label, const String& text)
{
    const bool hasText = text.size() > 1;   // a single character is no shader
    if (!hasText)
        return true;
    const ShaderName shader(glCreateShader(type));
    if (!CompileStage(shader, text)) {
        Log(label + String(" Shader Error: ") + text.NumberLines() + "\n");
        ReportError(ShaderInfoLog(shader));
        return false;
    }
    glAttachShader(program, shader);
    return true;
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
