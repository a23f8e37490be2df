#include "platform/SharedLibrary.h"

#include <dlfcn.h>

namespace osmara {

SharedLibrary::SharedLibrary(const std::string& path)
    : handle(path.starts_with('/') ? dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr)
{
}

SharedLibrary::~SharedLibrary()
{
    if (handle)
        dlclose(handle);
}

void* SharedLibrary::Find(const char* name) const
{
    return handle ? dlsym(handle, name) : nullptr;
}

}
