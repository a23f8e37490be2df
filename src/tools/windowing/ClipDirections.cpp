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
    return (index < 0 ? ClipDirections.back() : ClipDirections[index]).normal;
}

int NearestClipDirection(const RendererClipState& clip)
{
    const auto agreement = [&](const ClipDirection& side) {
        return glm::dot(glm::dvec3(side.normal), glm::dvec3(clip.normal));
    };
    return clip.enabled ? int(std::ranges::max_element(ClipDirections, {}, agreement) - ClipDirections.begin()) : -1;
}

}
