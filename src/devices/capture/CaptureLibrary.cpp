#include "devices/capture/CaptureLibrary.h"

#include "foundation/Paths.h"

namespace osmara {

CaptureLibrary::CaptureLibrary() : module(NativePath(BaseDirectory + "\\librgbx.so")) {}

std::unique_ptr<CaptureLibrary> CaptureLibrary::Load()
{
    std::unique_ptr<CaptureLibrary> library(new CaptureLibrary);
    bool isWhole = true;
    const auto find = [&](const char* name) {
        void* const function = library->module.Find(name);
        isWhole &= function != nullptr;
        return function;
    };
#define BIND(name, ...) library->name = reinterpret_cast<decltype(library->name)>(find(#name));
#define REQUIRE(name) find(#name);
    RGB_CALLED_FUNCTIONS(BIND)
    RGB_OTHER_FUNCTIONS(REQUIRE)
    return isWhole ? std::move(library) : nullptr;
}

}
