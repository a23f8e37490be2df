#include "devices/capture/CaptureLibrary.h"

#include "foundation/Paths.h"

namespace osmara {

CaptureLibrary::CaptureLibrary() : module(NativePath(BaseDirectory + "\\librgbx.so")) {}

// Loads the library of a frame grabber, and finds its functions by their names. Returns null if the library or any of
// the functions is missing, even one that the program doesn't call.
std::unique_ptr<CaptureLibrary> CaptureLibrary::Load()
{
    std::unique_ptr<CaptureLibrary> library(new CaptureLibrary);
    bool isComplete = true;
    const auto find = [&](const char* name) {
        void* const function = library->module.Find(name);
        if (!function)
            isComplete = false;
        return function;
    };
    // Each macro in CaptureInterface.h applies its argument to a list of functions: BIND stores the function in the
    // member with its name, REQUIRE only checks that it exists.
#define BIND(name, ...) library->name = reinterpret_cast<decltype(library->name)>(find(#name));
#define REQUIRE(name) find(#name);
    RGB_CALLED_FUNCTIONS(BIND)
    RGB_OTHER_FUNCTIONS(REQUIRE)
    if (!isComplete)
        return nullptr;
    return library;
}

}
