#include "vr/kit/PrimaryControl3D.h"

#include "foundation/SharedInstance.h"
#include "gl/GLScopes.h"
#include "gl/mesh/MeshShapes.h"
#include "vr/kit/Programs3D.h"

#include <utility>

namespace osmara {

std::shared_ptr<PrimaryControl3D> PrimaryControl3D::Instance()
{
    return SharedInstance<PrimaryControl3D>();
}

PrimaryControl3D::PrimaryControl3D() : Control3D(nullptr, glm::mat4(1), NoDevice) {}

int64_t PrimaryControl3D::GetHoverTime() const
{
    return Interaction3D::Instance()->passStart - hoverClock;
}

// Makes the nearest control on the device's ray the hovered one, or none if the ray hits nothing. Returns whether this
// is a change. While the pointer is locked, as when a slider is being moved, nothing changes. Input thread.
bool PrimaryControl3D::Pick(int device, const Ray& ray)
{
    if (locked)
        return false;
    const glm::mat4 noParent(1);
    const Hits hits = HitTest(device, noParent, ray);
    std::shared_ptr<Control3D> nearest;
    if (!hits.empty())
        nearest = std::ranges::min_element(hits, {}, &Hit::distance)->control;
    const bool isChange = nearest != GetHover();
    SetHover(nearest, device);
    return isChange;
}

// Moves the pointer, which all devices share, to the control at which this device points; null if it points at nothing.
// If that is another one than before, the hover time begins again, and the device vibrates. Input thread.
void PrimaryControl3D::SetHover(const std::shared_ptr<Control3D>& control, int device)
{
    const int64_t pass = Interaction3D::Instance()->passNumber;
    const Target previousTarget = std::exchange(lastTargets[device], Target{control.get(), pass});
    lastPointingDevice = device;
    const auto previousHover = GetHover();
    if (control == previousHover)
        return;

    if (previousHover)
        previousHover->OnHoverEnd(device);
    hoverClock = Interaction3D::Instance()->passStart;
    hover.Set(control);
    // If both controllers are in use, the pointer may jump from one to the other in every pass. So a device only
    // vibrates if it has itself moved to the control.
    const bool pointedThereInLastPass = previousTarget == Target{control.get(), pass - 1};
    if (control && !pointedThereInLastPass)
        control->TriggerHapticPulse(device);
}

// Draws the room and the crosshair. The root is at the room's origin, so it needs no matrix.
void PrimaryControl3D::DrawSelf(const glm::mat4&)
{
    DrawRoom();

    constexpr float armMetres = 0.01f;
    constexpr glm::vec4 lightGrey(0.75, 0.75, 0.75, 1);
    for (int axis = 0; axis < 3; ++axis) {
        glm::vec3 arm(0);
        arm[axis] = armMetres;
        DrawLine(crosshairInFrame + arm, crosshairInFrame - arm, lightGrey);
    }
}

// Called at the first draw, because this needs OpenGL.
void PrimaryControl3D::CreateRoom()
{
    constexpr double radiusMetres = 5;
    const glm::dvec3 belowTheSeat(0, -1.5, 0), up(0, 1, 0);
    floor = MakeDiscObject(belowTheSeat, up, radiusMetres);
    dome = MakeConeObject(belowTheSeat, up, radiusMetres);   // despite its name, half a sphere
    floor->CreateBuffers();
    dome->CreateBuffers();
}

// Draws a chequered floor that gets darker towards its edge. The locations are those in the shaders
// 810-headset-floor.vert and 811-headset-floor.frag.
void PrimaryControl3D::DrawFloor() const
{
    constexpr int colourLocation = 4, squaresPerMetreLocation = 10, radiusLocation = 20;
    constexpr float squaresPerMetre = 2, blackRadiusMetres = 4.5f;
    const ProgramInUse program(*Programs3D::Instance()->FloorProgram);
    if (!program)
        return;
    glUniform4f(colourLocation, 0.5f, 0.5f, 0.6f, 1);
    glUniform1f(squaresPerMetreLocation, squaresPerMetre);
    glUniform1f(radiusLocation, blackRadiusMetres);
    floor->DrawTriangles();
}

// Draws the floor, and a dome of lines above it.
void PrimaryControl3D::DrawRoom()
{
    if (!floor)
        CreateRoom();
    const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
    BeginPrimitiveRestart();
    DrawFloor();
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    glColor4f(0.1f, 0.1f, 0.1f, 1);
    glLineWidth(2);
    dome->DrawTriangles();
    EndPrimitiveRestart();
}

}
