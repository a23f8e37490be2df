#include "vr/kit/Form3D.h"

#include "vr/kit/PrimaryControl3D.h"

namespace osmara {

void Form3D::Connect()
{
    Menu3D::Connect();
    Listen(&Interaction3D::ControllerHandlers, 175,
           [this](int device, const DevicePose& pose, const ControllerState& state) {
               return IsHovered() && OnControllerState(device, pose, state);
           });
}

glm::vec4 Form3D::GetBorderColour() const
{
    return deviceOnHandle != NoDevice && IsHovered() ? glm::vec4(0.2, 0.2, 0.2, 1) : Menu3D::GetBorderColour();
}

glm::vec4 Form3D::GetColour() const
{
    return PrimaryControl3D::Instance()->locked && IsHovered() ? glm::vec4(0.75, 0.75, 0.75, 1) : colour.Get();
}

bool Form3D::OnControllerState(int device, const DevicePose& pose, const ControllerState& state)
{
    constexpr float handleSize = 0.1f;
    const glm::vec2 handleCentre = (GetSize() - handleSize) * glm::vec2(-0.5, 0.5);
    const auto onHandle = Intersect(Ray(pose), MakeCorners(GetWorldMatrix(), glm::vec2(handleSize), handleCentre));
    if (onHandle)
        deviceOnHandle = device;
    else if (deviceOnHandle == device)
        deviceOnHandle = NoDevice;

    const auto pointer = PrimaryControl3D::Instance();
    EndGrabOfLostDevice();
    if (!state.IsPressed(TriggerButton)) {
        if (device == grabDevice)
            grabDevice = NoDevice;
    } else if (grabDevice == NoDevice) {
        grabDevice = device;   // one press does one thing: after a move the ray is still on the handle
        if (pointer->locked) {
            pointer->locked = false;
        } else if (onHandle) {
            grabOffset = Translation({-handleCentre, -glm::distance(pose.position, *onHandle)});
            pointer->locked = true;
        }
    }

    if (!pointer->locked || device != grabDevice)
        return false;
    SetPlace(glm::mat4(1), PoseToMatrix(pose) * grabOffset);
    return true;
}

}
