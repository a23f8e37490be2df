#pragma once

#include "foundation/String.h"
#include "gl/GLName.h"

#include <glm/vec3.hpp>

#include <atomic>
#include <memory>
#include <vector>

namespace osmara {

// A compute program that is made from a text of its own. To run it over a volume: UseProgram(it->Program()), set its
// uniforms, bind its images, DispatchOver(the volume's size), UseProgram(0).
//
// The text's line breaks are made anew behind every ";", "{" and "}": it must hold no line comment or macro with one of
// them inside.
class glComputeShader : public std::enable_shared_from_this<glComputeShader> {
public:
    // Compiles, so it needs a current context. What failed shows in IsCompiled, LastError and the log. With a name the
    // program is listed; of two with one name, the later one.
    glComputeShader(const char* source, String name);
    ~glComputeShader();

    // After a compile error the program goes on working as it did.
    bool Compile(const String& source);

    unsigned Program() const { return program; }
    unsigned ShaderObject() const { return shader; }   // keeps the text that was compiled last
    bool IsCompiled() const { return compiled; }
    String LastError() const;

    const String name;

private:
    bool Fail(const String& source, const String& driverLog);

    ShaderName shader;
    ProgramName program;
    std::atomic<bool> compiled = false;
    String lastError;
};

// The listed programs, for the editor. A name stays after its program has gone.
std::vector<String> ComputeShaderNames();
std::shared_ptr<glComputeShader> FindComputeShader(const String& name);

// As many work groups as cover the whole volume. The last ones reach beyond it: OpenGL ignores what they store there,
// but a program that adds up must compare its position with the size.
glm::uvec3 CountWorkGroups(const glm::uvec3& size, const glm::uvec3& groupSize = {8, 8, 4});
void DispatchOver(const glm::uvec3& size, const glm::uvec3& groupSize = {8, 8, 4});

}
