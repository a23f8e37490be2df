#include "volume/VolumePrograms.h"

#include "foundation/Log.h"
#include "gl/shaders/ShaderManager.h"

#include <set>

namespace osmara {

// Returns null if the shader library has no working program of that name. This is logged only once for each name,
// because every frame asks for it.
std::shared_ptr<Shader> FindVolumeProgram(const String& name)
{
    if (const auto program = FindLinkedShader(name))
        return program;

    static Mutex lock;   // guards loggedNames
    static std::set<String> loggedNames;
    MutexLock guard(lock);
    const bool isFirstTime = loggedNames.insert(name).second;
    if (isFirstTime)
        Log("Volumes are drawn without the program \"" + name + "\": it is missing or does not compile");
    return nullptr;
}

}
