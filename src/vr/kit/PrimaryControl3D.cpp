#include "vr/kit/PrimaryControl3D.h"

#include "foundation/SharedInstance.h"
#include "gl/GLScopes.h"
#include "gl/mesh/MeshShapes.h"
#include "vr/kit/Programs3D.h"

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

// `control` is null if the device points at nothing. Input thread.
void PrimaryControl3D::SetHover(const std::shared_ptr<Control3D>& control, int device)
{
    hoverDevice = device;
    const bool isNewTarget = UpdateTarget(device, control.get());
    const auto previous = GetHover();
    if (control == previous)
        return;
    if (previous)
        previous->OnHoverEnd(device);
    hoverClock = Interaction3D::Instance()->passStart;
    hover.Set(control);
    if (control && isNewTarget)
        control->TriggerHapticPulse(device);
}

// Remembers at what the device points, and returns whether it pointed at something else in the previous pass. If one
// controller points while a button is held on the other, the pointer may jump between them in every pass. The
// controllers must not vibrate each time, so each one's own target counts.
bool PrimaryControl3D::UpdateTarget(int device, const Control3D* control)
{
    const int64_t pass = Interaction3D::Instance()->passNumber;
    const Target previous = targets[device];
    targets[device] = {control, pass};
    return previous.control != control || previous.pass != pass - 1;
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

// Draws a chequered floor that gets darker towards its edge, and a dome of lines above it.
void PrimaryControl3D::DrawRoom()
{
    if (!floor) {   // created here, because this needs OpenGL
        constexpr double radiusMetres = 5;
        const glm::dvec3 belowTheSeat(0, -1.5, 0), up(0, 1, 0);
        floor = MakeDiscObject(belowTheSeat, up, radiusMetres);
        dome = MakeConeObject(belowTheSeat, up, radiusMetres);   // despite its name, half a sphere
        floor->CreateBuffers();
        dome->CreateBuffers();
    }

    const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
    BeginPrimitiveRestart();
    if (const ProgramInUse program(&Programs3D::FloorProgram); program) {
        constexpr int colourLocation = 4, squaresPerMetreLocation = 10, radiusLocation = 20;   // as in its shaders
        glUniform4f(colourLocation, 0.5f, 0.5f, 0.6f, 1);
        glUniform1f(squaresPerMetreLocation, 2);
        glUniform1f(radiusLocation, 4.5f);   // where the floor is black, in metres
        floor->DrawTriangles();
    }
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    glColor4f(0.1f, 0.1f, 0.1f, 1);
    glLineWidth(2);
    dome->DrawTriangles();
    EndPrimitiveRestart();
}

}
