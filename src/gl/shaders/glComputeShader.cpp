#include "gl/shaders/glComputeShader.h"

#include "foundation/Log.h"
#include "foundation/Mutex.h"
#include "gl/shaders/Linking.h"

#include <GL/glew.h>
#include <glm/common.hpp>

#include <map>

namespace osmara {

namespace {

Mutex registryLock;   // guards ComputeShaderRegistry, and each program's lastError
std::map<String, glComputeShader*> ComputeShaderRegistry;

}

// Compiles the source, so it needs a current context. The registry only stores the program's address, which the
// destructor removes again.
glComputeShader::glComputeShader(const char* source, String newName)
    : name(std::move(newName)), shader(glCreateShader(GL_COMPUTE_SHADER)), program(glCreateProgram())
{
    // With line breaks, the driver's messages have useful line numbers. The shader editor shows this text, too.
    Compile(InsertLineBreaks(source) + "\n\n");
    const bool isRegistered = !name.empty();
    if (isRegistered) {
        MutexLock guard(registryLock);
        ComputeShaderRegistry[name] = this;
    }
}

// Removes the program from the registry, but not its name, which the shader editor still lists. Caution: if a newer
// program has the same name, it is removed, too, and FindComputeShader doesn't find it any more.
glComputeShader::~glComputeShader()
{
    const bool isRegistered = !name.empty();
    if (isRegistered) {
        MutexLock guard(registryLock);
        ComputeShaderRegistry[name] = nullptr;
    }
}

// Returns false and logs the reason if the source doesn't compile, or can't be linked.
bool glComputeShader::Compile(const String& source)
{
    compiled = false;
    if (!CompileStage(shader, source))
        return Fail(source, ShaderInfoLog(shader));

    glAttachShader(program, shader);
    const bool isLinked = LinkProgram(program);
    glDetachShader(program, shader);   // so that the next Compile can attach it again
    if (!isLinked)
        return Fail(source, ProgramInfoLog(program));
    compiled = true;
    return true;
}

// Logs the driver's messages and the source, and stores the messages for LastError. Always returns false.
bool glComputeShader::Fail(const String& source, const String& driverLog)
{
    Log("Shader Error: " + driverLog + "\n");
    Log("Shader Error: " + source.NumberLines() + "\n");
    MutexLock guard(registryLock);   // which also guards lastError
    lastError = driverLog;
    return false;
}

String glComputeShader::LastError() const
{
    MutexLock guard(registryLock);
    return lastError;
}

// Includes the names of programs that were destroyed.
std::vector<String> ComputeShaderNames()
{
    MutexLock guard(registryLock);
    std::vector<String> names;
    for (const auto& [name, program] : ComputeShaderRegistry)
        names.push_back(name);
    return names;
}

// Returns null if there is no program with this name, or it was destroyed.
std::shared_ptr<glComputeShader> FindComputeShader(const String& name)
{
    MutexLock guard(registryLock);
    const auto entry = ComputeShaderRegistry.find(name);
    return entry != ComputeShaderRegistry.end() && entry->second ? entry->second->weak_from_this().lock() : nullptr;
}

glm::uvec3 CountWorkGroups(const glm::uvec3& size, const glm::uvec3& groupSize)
{
    return glm::max((size + groupSize - 1u) / groupSize, glm::uvec3(1));
}

void DispatchOver(const glm::uvec3& size, const glm::uvec3& groupSize)
{
    const glm::uvec3 groups = CountWorkGroups(size, groupSize);
    glDispatchCompute(groups.x, groups.y, groups.z);
}

}
