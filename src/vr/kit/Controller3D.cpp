#include "vr/kit/Controller3D.h"

#include "gl/GLScopes.h"
#include "vr/VRSettings.h"
#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"
#include "vr/kit/RenderModel.h"

#include <GL/glew.h>

namespace osmara {

Controller3D::Controller3D(int deviceIndex) : Control3D(nullptr, glm::mat4(1), deviceIndex) {}

void Controller3D::Follow(const TrackedDevice& device)
{
    Control3D::Follow(device);
    pointing = ControllerTrackingEnabled && device.state.IsTouched(TouchpadButton);
}

void Controller3D::OnFrame()
{
    showsModel = GetTrackedDeviceClass(GetDeviceIndex()) == DeviceClass::Controller;
    showsRay = pointing && ShowControllerRays;
}

void Controller3D::DrawSelf(const glm::mat4& world)
{
    constexpr float rayLength = 5;
    if (showsModel)
        LoadRenderModel()->Draw(world);
    if (!showsRay)
        return;
    const PushedAttributes attributes(GL_LINE_BIT);
    glLineWidth(1.5f);
    DrawLine(world[3], world * glm::vec4(0, 0, -rayLength, 1), colour.Get());
}

}
