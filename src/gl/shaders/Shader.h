#pragma once

#include "foundation/Color.h"
#include "foundation/Mutex.h"
#include "foundation/String.h"
#include "gl/GLName.h"
#include "gl/shaders/CurrentProgram.h"

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace osmara {

// The source texts of a program; a stage without text is left out.
struct ShaderSource {
    String vertex, geometry, fragment;
};

// What the definition of a geometry stage says about it. The text declares its layout itself; these are kept for those
// who show or store the definition.
struct GeometryLayout {
    int vertexCount = 0, inputType = 0, outputType = 0;
};

// One program of the scene views. It can be built again with other texts: who holds it then draws with the new program.
class Shader {
public:
    using Defines = std::vector<std::pair<String, String>>;

    explicit Shader(const GeometryLayout& layout = {}) : layout(layout) {}
    ~Shader();

    bool Rebuild(const ShaderSource& newSource, const Defines& newDefines = {});
    // Compiles the stored texts, after writing the defines into the fragment text. They stay there until a Rebuild.
    bool Build(const Defines& newDefines);
    void DeleteProgram();

    void Enable();
    static void Disable();   // back to the fixed pipeline

    int GetUniformLocation(const char* name) const;   // -1, which OpenGL ignores, when the program has none
    void SetUniformColor(const char* name, const Color& color) const;

    bool IsLinked() const { return linked; }
    unsigned Program() const { return program; }
    const String& InfoLog() const { return infoLog; }   // the driver's last complaint
    const ShaderSource& Source() const { return source; }
    const GeometryLayout& Layout() const { return layout; }

private:
    void ApplyDefine(const String& name, const String& value);
    bool AttachStage(unsigned type, const String& text);
    bool Link();
    void CacheUniforms();
    void LogInfo(const String& text);

    std::map<std::string, int, std::less<>> uniforms;
    Defines defines;
    ShaderSource source;
    GeometryLayout layout;
    String infoLog;
    bool linked = false;
    ProgramName program;
};

// Makes, builds and lists a program; read IsLinked to know whether it can draw.
std::shared_ptr<Shader> MakeShader(const ShaderSource& source, const GeometryLayout& layout = {},
                                   const Shader::Defines& defines = {});

// False when OpenGL offers no shaders: everything then draws with the fixed pipeline.
inline std::atomic<bool> ShadersEnabled = false;

// Every program made by MakeShader. Owners that drop theirs take it out and raise the version.
inline Mutex ShaderListLock;   // guards ShaderList
inline std::vector<std::shared_ptr<Shader>> ShaderList;
inline std::atomic<int> ShaderListVersion = 1;
void ForgetShader(const std::shared_ptr<Shader>& shader);

}
