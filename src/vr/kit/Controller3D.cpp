#include "vr/kit/Controller3D.h"

#include "gl/GLScopes.h"
#include "vr/VRSettings.h"
#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"
#include "vr/kit/RenderModel.h"

#include <GL/glew.h>

namespace osmara {

Controller3D::Controller3D(int deviceIndex) : Control3D(nullptr, glm::mat4(1), deviceIndex) {}

void Controller3D::UpdateFromDevice(const TrackedDevice& device)
{
    Control3D::UpdateFromDevice(device);
    pointing = ControllerTrackingEnabled && device.state.IsTouched(TouchpadButton);
}

void Controller3D::OnFrame()
{
    isModelVisible = GetTrackedDeviceClass(GetDeviceIndex()) == DeviceClass::Controller;
    isRayVisible = pointing && ShowControllerRays;
}

// Draws the handle, and the ray along which the device points, its own -z axis.
void Controller3D::DrawSelf(const glm::mat4& world)
{
    if (isModelVisible)
        LoadRenderModel()->Draw(world);   // only loaded at the first call
    if (!isRayVisible)
        return;

    constexpr float rayMetres = 5;
    const glm::vec4 rayStart = world[3], rayEnd = world * glm::vec4(0, 0, -rayMetres, 1);
    const PushedAttributes savedLineWidth(GL_LINE_BIT);
    glLineWidth(1.5f);
    DrawLine(rayStart, rayEnd, colour.Get());
}

}
