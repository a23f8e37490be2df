#pragma once

namespace osmara {

class Camera;

// These let the user move a view's camera. A drag rotates it, or moves it sideways while Shift and Ctrl are held.
void OnCameraDrag(Camera& camera, double dx, double dy);
void OnCameraWheel(Camera& camera, double steps);   // nearer and farther, slower with Shift held
void UpdateCameraFlyKeys(Camera& camera);           // call this once a frame

}
