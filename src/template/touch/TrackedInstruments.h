#pragma once

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>

#include <cstdint>

namespace osmara {

struct TemplatePlacement;

// A hand-held pointer or controller. Its poses are told as the eye of the camera "MainView" sees them.
struct TrackedDeviceState {
    static constexpr int64_t Active = 1;
    static constexpr uint64_t GrabButton = 1 << 0, PointButton = 1 << 4;

    glm::dmat4 pose{1}, previousPose{1};
    double scale = 1;   // of its coordinates
    int64_t state = 0;
    uint64_t buttons = 0;
    bool hidden = false;

    bool Holds(uint64_t button) const { return state == Active && (buttons & button); }
};

// Where a device is and where it was, in the template.
struct MovedTip {
    glm::dvec3 tip, previousTip;
};

// One hand drags the second view; the matrix leads from the template to the space of the poses.
void DragSecondView(TemplatePlacement& placement, const MovedTip& hand, const glm::dmat4& posesFromTemplate);
// Two hands turn and scale it.
void TurnAndScaleSecondView(TemplatePlacement& placement, const MovedTip& first, const MovedTip& second);

}
