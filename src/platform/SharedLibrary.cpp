#include "platform/SharedLibrary.h"

#include <vector>

#include <dlfcn.h>
#include <link.h>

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

// Opens each loaded library once more and never closes it, so that it stays in memory until the process ends. The
// sanitizer recognises the OpenGL driver by its name, and would report the leaks of an unloaded driver as ours.
void KeepLibrariesForSanitizer()
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    std::vector<std::string> paths;
    const auto addPath = [](dl_phdr_info* library, size_t, void* list) {
        static_cast<std::vector<std::string>*>(list)->push_back(library->dlpi_name);
        return 0;   // continue with the next library
    };
    dl_iterate_phdr(addPath, &paths);
    for (const std::string& path : paths)
        dlopen(path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
#endif
}

}
