#include "gl/shaders/Shader.h"

#include "foundation/Log.h"
#include "gl/shaders/Linking.h"

#include <GL/glew.h>

namespace osmara {

Shader::~Shader()
{
    DeleteProgram();
}

// Builds the program from other texts. Everybody who holds this Shader then draws with the new program.
bool Shader::Rebuild(const ShaderSource& newSource, const Defines& newDefines)
{
    source = newSource;
    return Build(newDefines);
}

static bool HasShaderExtensions()
{
    return GLEW_ARB_vertex_shader && GLEW_ARB_vertex_program && GLEW_ARB_fragment_shader && GLEW_ARB_fragment_program &&
           GLEW_ARB_shader_objects;
}

// Sets and returns ShadersEnabled, which is false until the first program is built. If the driver has no shaders, it
// stays false, and the fixed pipeline draws everything.
static bool EnableShadersIfSupported()
{
    ShadersEnabled = HasShaderExtensions();
    if (!ShadersEnabled)
        Log("Shaders Not Enabled!");
    return ShadersEnabled;
}

// Compiles the texts that Rebuild has stored. Before, writes the defines into the fragment text, where they stay until
// the next Rebuild. Returns whether the program can be used. After a failure, the previous program is lost, too.
bool Shader::Build(const Defines& newDefines)
{
    linked = false;
    uniforms.clear();
    defines = newDefines;
    if (!EnableShadersIfSupported())
        return false;

    DeleteProgram();   // also stops using it on this thread
    program.Create();
    for (const auto& [name, value] : defines)
        ApplyDefine(name, value);
    const bool areAllCompiled = AttachAllStages();
    linked = areAllCompiled && Link();   // otherwise the linker's message would replace the compiler's
    if (linked)
        CacheUniforms();
    return linked;
}

// Compiles all stages even if one of them fails, so that the log contains all errors.
bool Shader::AttachAllStages()
{
    bool areAllCompiled = AttachStage(GL_FRAGMENT_SHADER, source.fragment);
    areAllCompiled &= AttachStage(GL_VERTEX_SHADER, source.vertex);
    const bool hasGeometryShaders = GLEW_VERSION_3_2;
    if (hasGeometryShaders)
        areAllCompiled &= AttachStage(GL_GEOMETRY_SHADER, source.geometry);
    return areAllCompiled;
}

// Compiles the stage and attaches it to the program, which then keeps it alive. Returns false if it doesn't compile. A
// stage without text is left out.
bool Shader::AttachStage(unsigned type, const String& text)
{
    if (text.empty())
        return true;
    const ShaderName stage(glCreateShader(type));
    const bool isCompiled = CompileStage(stage, text);
    glAttachShader(program, stage);
    if (!isCompiled)
        ReportError(ShaderInfoLog(stage));
    return isCompiled;
}

bool Shader::Link()
{
    const bool isLinked = LinkProgram(program);
    if (!isLinked)
        ReportError(ProgramInfoLog(program));
    return isLinked;
}

// Logs why a stage can't be compiled or the program can't be linked, between two lines of dashes, and stores this for
// InfoLog. The driver may give no message: InfoLog then keeps the previous one.
void Shader::ReportError(const String& driverMessage)
{
    constexpr int dashCount = 57;
    const String separator = "##" + String(dashCount, '-') + "##";
    Log(separator);
    if (!driverMessage.empty()) {
        infoLog = driverMessage;
        Log("Shader Error: " + driverMessage + "\n");
    }
    Log(separator);
}

// Returns the index after the line break that follows `start`, or the end of the text.
static size_t FindNextLine(const String& text, size_t start)
{
    const size_t lineBreak = text.find('\n', start);
    return lineBreak == String::npos ? text.size() : lineBreak + 1;
}

// Inserts the line at the beginning of a shader's text, but behind its #version line, if there is one: only blanks and
// comments may precede that.
static void InsertFirstLine(String& text, const String& newLine)
{
    const size_t versionLine = text.Find("#version");
    if (versionLine == String::npos) {
        text.insert(0, newLine);
        return;
    }
    const bool endsWithVersionLine = text.find('\n', versionLine) == String::npos;
    if (endsWithVersionLine)
        text += "\n";
    text.insert(FindNextLine(text, versionLine), newLine);
}

// Replaces the fragment text's first line that defines the name, or adds such a line. Don't use a name with which a
// longer one in the text begins: the line of the longer name would be replaced.
void Shader::ApplyDefine(const String& name, const String& value)
{
    String& text = source.fragment;
    const String newLine = "#define " + name + " " + value + "\n";
    const size_t oldLine = text.Find("#define " + name);
    const bool isDefined = oldLine != String::npos;
    if (isDefined)
        text.replace(oldLine, FindNextLine(text, oldLine) - oldLine, newLine);
    else
        InsertFirstLine(text, newLine);
}

// Reads the locations of all uniforms once, because a request to the driver at each draw is slow.
void Shader::CacheUniforms()
{
    int count = 0, longestName = 0;
    glGetProgramiv(program, GL_ACTIVE_UNIFORMS, &count);
    glGetProgramiv(program, GL_ACTIVE_UNIFORM_MAX_LENGTH, &longestName);
    std::string name(size_t(longestName) + 1, '\0');
    for (int i = 0; i < count; ++i) {
        int size = 0;   // OpenGL also returns size and type, which nobody needs
        GLenum type = 0;
        glGetActiveUniform(program, unsigned(i), longestName, nullptr, &size, &type, name.data());
        uniforms[name.c_str()] = glGetUniformLocation(program, name.c_str());
    }
}

// Afterwards, Enable switches to the fixed pipeline until the program is built again.
void Shader::DeleteProgram()
{
    const bool isInUse = CurrentShader == this;   // on this thread
    if (isInUse)
        Disable();
    linked = false;
    program.Reset();
}

// Draws with this program on the current thread, or with the fixed pipeline if it could not be linked.
void Shader::Enable()
{
    if (!ShadersEnabled)
        return;
    constexpr unsigned fixedPipeline = 0;
    UseProgram(linked ? unsigned(program) : fixedPipeline);
    CurrentShader = this;   // after UseProgram, which clears it
}

void Shader::Disable()
{
    if (ShadersEnabled)
        UseProgram(0);
}

int Shader::GetUniformLocation(const char* name) const
{
    const auto found = uniforms.find(std::string_view(name));
    return found == uniforms.end() ? -1 : found->second;
}

// The program must be in use. Does nothing if it has no uniform with this name.
void Shader::SetUniformColor(const char* name, const Color& color) const
{
    const int location = GetUniformLocation(name);
    const glm::vec4 value = ColorToVec4(color);
    if (location >= 0)
        glUniform4f(location, value.r, value.g, value.b, value.a);
}

// The result is never null, but it may not be linked. ShaderList keeps it alive until ForgetShader.
std::shared_ptr<Shader> MakeShader(const ShaderSource& source, const GeometryLayout& layout,
                                   const Shader::Defines& defines)
{
    const auto shader = std::make_shared<Shader>(layout);
    shader->Rebuild(source, defines);
    const MutexLock guard(ShaderListLock);
    ShaderList.push_back(shader);
    ++ShaderListVersion;
    return shader;
}

void ForgetShader(const std::shared_ptr<Shader>& shader)
{
    const MutexLock guard(ShaderListLock);
    std::erase(ShaderList, shader);
    ++ShaderListVersion;
}

}
