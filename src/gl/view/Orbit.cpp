#include "gl/view/Orbit.h"

#include <glm/gtc/matrix_transform.hpp>

namespace osmara {

// The steps apply to the scene in reverse order: first, the target is moved to the origin. EyeX is the distance of one
// eye from the middle, in stereo.
glm::dmat4 OrbitMatrix(const CameraPose& pose, const glm::dvec3& target)
{
    // Without a rotation, the eye would look straight down, along the scene's z axis: this is a pitch of 90 degrees. At
    // a pitch of 0, it looks horizontally, and the z axis points up.
    const double degreesFromAbove = 90 - (pose.Pitch + pose.PitchOffset);
    glm::dmat4 matrix = glm::translate(glm::dmat4(1), glm::dvec3(pose.PanX + pose.EyeX, pose.PanY, -pose.Distance));
    matrix = glm::rotate(matrix, glm::radians(degreesFromAbove), glm::dvec3(-1, 0, 0));
    matrix = glm::rotate(matrix, glm::radians(pose.Yaw + pose.YawOffset), glm::dvec3(0, 0, 1));
    matrix = glm::rotate(matrix, glm::radians(pose.Roll + pose.RollOffset), glm::dvec3(0, 1, 0));
    return glm::translate(matrix, -target);
}

}
