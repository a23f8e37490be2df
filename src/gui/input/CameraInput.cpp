#include "gui/input/CameraInput.h"

#include "foundation/DateTime.h"
#include "gl/view/Camera.h"
#include "gui/input/KeyboardState.h"

namespace osmara {

void OnCameraDrag(Camera& camera, MouseEventArgs& event)
{
    const bool pans = KeyboardState::IsHeld(Key::Shift) && KeyboardState::IsHeld(Key::Ctrl);
    camera.Drag(event.dx, event.dy, pans ? Camera::DragMode::Pan : Camera::DragMode::Orbit);
    event.handled = true;
}

void OnCameraWheel(Camera& camera, MouseEventArgs& event)
{
    if (event.handled)
        return;
    const bool isSlow = KeyboardState::IsHeld(Key::Shift);
    camera.Wheel(event.wheel, isSlow);
    event.handled = true;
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
