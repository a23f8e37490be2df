#include "platform/Resources.h"

namespace osmara {

struct Resource {
    const char* type;
    uint64_t id;
    const char* begin;
    const char* end;
};

// The build generates both tables: the files below resources/, and the pictures that resources/pictures draws. The last
// row of each table has no type.
extern "C" const Resource osmara_resources[], osmara_pictures[];

// The result's data pointer is null if there is no such file.
std::string_view FindResource(std::string_view type, uint16_t id)
{
    for (const Resource* resource : {osmara_resources, osmara_pictures})
        for (; resource->type; ++resource)
            if (resource->id == id && resource->type == type)
                return {resource->begin, resource->end};
    return {};
}

}
