#pragma once

#include "gui/input/MouseEventArgs.h"

namespace osmara {

class Camera;

// Mouse and keys for the camera of a view.
void OnCameraDrag(Camera& camera, MouseEventArgs& event);    // turns; with Shift and Ctrl held it moves sideways
void OnCameraWheel(Camera& camera, MouseEventArgs& event);   // nearer and farther, slower with Shift held
void UpdateCameraFlyKeys(Camera& camera);                    // once a frame

}
