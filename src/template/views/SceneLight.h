#pragma once

#include <glm/vec4.hpp>

namespace osmara {

// The one light of a scene view, for all programs that light structures. Shares from 0 to 1; the position is that of
// the current matrices.
struct SceneLight {
    float ambient = 1, diffuse = 0, specular = 0, shininess = 2;
    glm::dvec4 position{0, 0, 0, 1};
};

void SetSceneLight(const SceneLight& light);
inline void SetPlainLight()
{
    SetSceneLight({});
}   // everything shows its own colour

}
