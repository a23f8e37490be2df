#pragma once

#include "gl/view/Camera.h"

namespace osmara {

// From the scene to the eye of a camera that circles the target: by pan, distance and angles.
glm::dmat4 OrbitMatrix(const CameraPose& pose, const glm::dvec3& target);

}
