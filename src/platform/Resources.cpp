#include "platform/Resources.h"

namespace osmara {

std::string_view FindResource(std::string_view, uint16_t)
{
    return {};
}

}
