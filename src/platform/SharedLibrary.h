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

}
