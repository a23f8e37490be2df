#pragma once

#include <string>

namespace osmara {

// A library that is loaded while the program runs, for as long as this object lives.
class SharedLibrary {
public:
    explicit SharedLibrary(const std::string& path);   // a real, full path: it is looked for nowhere else
    ~SharedLibrary();
    SharedLibrary(const SharedLibrary&) = delete;
    SharedLibrary& operator=(const SharedLibrary&) = delete;

    void* Find(const char* name) const;   // null when it lacks that name, or could not be loaded

private:
    void* const handle;
};

// Under a sanitizer, the libraries that are loaded now stay until the process ends. It knows the OpenGL driver by its
// name, and would lay what an unloaded one leaves behind at our door.
void KeepLibrariesForSanitizer();

}
