#include "volume/VolumePrograms.h"

#include "foundation/Log.h"
#include "gl/shaders/ShaderManager.h"

#include <set>

namespace osmara {

std::shared_ptr<Shader> FindVolumeProgram(const String& name)
{
    if (const auto program = FindLinkedShader(name))
        return program;

    static Mutex lock;   // guards reported
    static std::set<String> reported;
    MutexLock guard(lock);
    if (reported.insert(name).second)
        Log("Volumes are drawn without the program \"" + name + "\": it is missing or does not compile");
    return nullptr;
}

}
