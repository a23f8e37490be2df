#include "gl/shaders/glComputeShader.h"

#include "foundation/Log.h"
#include "foundation/Mutex.h"

#include <GL/glew.h>
#include <glm/common.hpp>

#include <algorithm>
#include <map>

namespace osmara {

namespace {

Mutex registryLock;   // guards ComputeShaderRegistry, and each program's lastError
std::map<String, glComputeShader*> ComputeShaderRegistry;

// One statement a line: what the error log numbers and the editor shows.
String LayOut(const char* source)
{
    return String(source).ReplaceAll(";", ";\n\t").ReplaceAll("{", "\n{\n\t").ReplaceAll("}", "\n}\n\t") + "\n\n";
}

}

glComputeShader::glComputeShader(const char* source, String newName)
    : name(std::move(newName)), shader(glCreateShader(GL_COMPUTE_SHADER)), program(glCreateProgram())
{
    Compile(LayOut(source));
    if (name.empty())
        return;
    MutexLock guard(registryLock);
    ComputeShaderRegistry[name] = this;
}

glComputeShader::~glComputeShader()
{
    if (name.empty())
        return;
    MutexLock guard(registryLock);
    ComputeShaderRegistry[name] = nullptr;
}

bool glComputeShader::Compile(const String& source)
{
    compiled = false;
    const char* text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    GLint good = GL_FALSE;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &good);
    if (good) {
        glAttachShader(program, shader);
        glLinkProgram(program);
        glDetachShader(program, shader);
        glGetProgramiv(program, GL_LINK_STATUS, &good);
    }
    if (!good) {
        ReportInfoLog();
        Log("Shader Error: " + source.NumberLines() + "\n");
        return false;
    }
    compiled = true;
    return true;
}

// Of a text that compiled and did not link, only the program can tell what is wrong.
void glComputeShader::ReportInfoLog()
{
    GLint length = 0;
    glGetShaderiv(shader, GL_INFO_LOG_LENGTH, &length);
    const bool fromShader = length > 1;
    if (!fromShader)
        glGetProgramiv(program, GL_INFO_LOG_LENGTH, &length);

    String text(static_cast<size_t>(std::max(length, 1)), ' ');
    GLsizei written = 0;
    if (fromShader)
        glGetShaderInfoLog(shader, length, &written, text.data());
    else
        glGetProgramInfoLog(program, length, &written, text.data());
    text.resize(static_cast<size_t>(written));
    Log("Shader Error: " + text + "\n");

    MutexLock guard(registryLock);
    lastError = text;
}

String glComputeShader::LastError() const
{
    MutexLock guard(registryLock);
    return lastError;
}

std::vector<String> ComputeShaderNames()
{
    MutexLock guard(registryLock);
    std::vector<String> names;
    for (const auto& [name, program] : ComputeShaderRegistry)
        names.push_back(name);
    return names;
}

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
