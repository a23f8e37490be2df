#pragma once

#include <glm/mat4x4.hpp>
#include <glm/vec4.hpp>

namespace osmara {

// Where a volume stands, or the set of all volumes: turned and scaled about its centre, then moved. In millimetres.
struct VolumePlacement {
    glm::dvec4 translation{0, 0, 0, 1};
    glm::dmat4 rotation{1};
    glm::dvec4 scale{1};
    glm::dvec4 origin{0};

    bool operator==(const VolumePlacement&) const = default;
};

}
