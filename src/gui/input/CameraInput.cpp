#include "gui/input/CameraInput.h"

#include "foundation/DateTime.h"
#include "gl/view/Camera.h"
#include "gui/input/KeyboardState.h"

namespace osmara {

void OnCameraDrag(Camera& camera, double dx, double dy)
{
    const bool pans = KeyboardState::IsHeld(Key::Shift) && KeyboardState::IsHeld(Key::Ctrl);
    camera.Drag(dx, dy, pans ? Camera::DragMode::Pan : Camera::DragMode::Orbit);
}

void OnCameraWheel(Camera& camera, double steps)
{
    const bool isSlow = KeyboardState::IsHeld(Key::Shift);
    camera.Wheel(steps, isSlow);
}

// Called once a frame. The camera moves as long as one of these keys is held.
void UpdateCameraFlyKeys(Camera& camera)
{
    using KeyboardState::IsHeld;
    const double seconds = Milliseconds() / 1000.0;
    camera.UpdateFlyKeys(
        {.W = IsHeld('W'), .S = IsHeld('S'), .A = IsHeld('A'), .D = IsHeld('D'), .E = IsHeld('E'), .Q = IsHeld('Q')},
        seconds);
}

}
