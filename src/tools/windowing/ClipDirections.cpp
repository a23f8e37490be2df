#include "tools/windowing/ClipDirections.h"

#include <glm/geometric.hpp>
#include <glm/vec3.hpp>

#include <algorithm>

namespace osmara {

int ClipDirectionIndex(const String& name)
{
    const auto found =
        std::ranges::find_if(ClipDirections, [&](const ClipDirection& side) { return name == side.name; });
    return found == ClipDirections.end() ? -1 : int(found - ClipDirections.begin());
}

glm::dvec4 ClipDirectionNormal(const String& name)
{
    const int index = ClipDirectionIndex(name);
    return index < 0 ? ClipDirections.back().normal : ClipDirections[index].normal;
}

// Returns -1 if nothing is cut.
int NearestClipDirection(const RendererClipState& clip)
{
    if (!clip.enabled)
        return -1;
    const auto cosineOfAngle = [&](const ClipDirection& side) {
        return glm::dot(glm::dvec3(side.normal), glm::dvec3(clip.normal));
    };
    const auto nearest = std::ranges::max_element(ClipDirections, {}, cosineOfAngle);
    return int(nearest - ClipDirections.begin());
}

}
