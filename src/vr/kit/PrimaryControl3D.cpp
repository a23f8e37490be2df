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

bool PrimaryControl3D::Pick(int device, const Ray& ray)
{
    if (locked)
        return false;
    const Hits hits = HitTest(device, glm::mat4(1), ray);
    const auto nearest = hits.empty() ? nullptr : std::ranges::min_element(hits, {}, &Hits::value_type::first)->second;
    const bool changes = nearest != GetHover();
    SetHover(nearest, device);
    return changes;
}

void PrimaryControl3D::SetHover(const std::shared_ptr<Control3D>& control, int device)
{
    // If one controller points while a button is held on the other, the pointer may jump between them in every pass.
    // The controllers must not vibrate each time.
    const int64_t pass = Interaction3D::Instance()->passNumber;
    const Aim last = std::exchange(aims[device], {control.get(), pass});
    const bool hasArrived = last.control != control.get() || last.pass != pass - 1;
    hoverDevice = device;

    const auto former = GetHover();
    if (control == former)
        return;
    if (former)
        former->OnHoverEnd(device);
    hoverClock = Interaction3D::Instance()->passStart;
    hover.Set(control);
    if (control && hasArrived)
        control->TriggerHapticPulse(device);
}

void PrimaryControl3D::DrawSelf(const glm::mat4&)
{
    DrawRoom();
    for (int axis = 0; axis < 3; ++axis) {
        glm::vec3 arm(0);
        arm[axis] = 0.01f;
        DrawLine(shownCrosshair + arm, shownCrosshair - arm, {0.75, 0.75, 0.75, 1});
    }
}

void PrimaryControl3D::DrawRoom()
{
    if (!floor) {
        const glm::dvec3 belowTheSeat(0, -1.5, 0), above(0, 1, 0);
        floor = MakeDiscObject(belowTheSeat, above, 5);
        cone = MakeConeObject(belowTheSeat, above, 5);
        floor->CreateBuffers();
        cone->CreateBuffers();
    }

    const PushedAttributes attributes(GL_ALL_ATTRIB_BITS);
    BeginPrimitiveRestart();
    if (const ProgramInUse program(&Programs3D::FloorProgram); program) {
        glUniform4f(4, 0.5f, 0.5f, 0.6f, 1);
        glUniform1f(10, 2);
        glUniform1f(20, 4.5f);
        floor->DrawTriangles();
    }
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    glColor4f(0.1f, 0.1f, 0.1f, 1);
    glLineWidth(2);
    cone->DrawTriangles();
    EndPrimitiveRestart();
}

}
