#include "platform/Resources.h"

namespace osmara {

struct Resource {
    const char* type;
    uint64_t id;
    const char* begin;
    const char* end;
};

// Made from the files below resources/ when the program is built; the last row has no type.
extern "C" const Resource osmara_resources[];

std::string_view FindResource(std::string_view type, uint16_t id)
{
    for (const Resource* resource = osmara_resources; resource->type; ++resource)
        if (resource->id == id && resource->type == type)
            return {resource->begin, resource->end};
    return {};
}

}
