#pragma once

#include <cstdint>
#include <string_view>

namespace osmara {

// The bytes of a file that is embedded into the executable. The type is "TEXT" or "RCDATA". The id is the number at the
// beginning of the file's name below resources/, or that of a picture which the build has drawn. The result's data
// pointer is null if there is no such file.
std::string_view FindResource(std::string_view type, uint16_t id);

}
