#pragma once

#include "foundation/String.h"
#include "gui/input/MouseEventArgs.h"
#include "template/views/SceneLook.h"
#include "vr/kit/Frame3D.h"

namespace osmara {

// The slice through the click position, on a panel. A ray on it is a mouse, and the trigger its left button.
class BodyAreaFrame3D : public Frame3D {
public:
    BodyAreaFrame3D(Control3D* parent, const glm::mat4& transform, String targetName);
    void Connect() override;

    void SetPlane(const glm::dmat4& orientation);   // main thread; it stands as in the key views

    // How deep the slice lies in the template, from 0 to 1. One move is at most a millimetre, and puts the click
    // position on the template's edge in the other two directions.
    float GetSlicePosition() const;
    void SetSlicePosition(float position, float change) const;

    void OnHoverEnd(int device) override;

protected:
    void OnFrame() override;
    void DrawSelf(const glm::mat4& world) override;

private:
    bool OnControllerState(int device, const DevicePose& pose, const ControllerState& state);
    bool OnGaze(const DevicePose& pose);
    void EndDragOfReleasedTrigger();

    bool MoveMouse(int device, const glm::vec2& onPanel, bool isDown);   // true when there was a slice to tell it to
    glm::dvec3 ToViewPosition(const BodyArea& area, const FrameBufferObject& target, const glm::vec2& onPanel) const;
    void DrawSlice(BodyArea& area);

    const String targetName;
    Guarded<glm::dmat4> viewMatrix{glm::dmat4(1)};
    SceneLook drawn;   // the main thread's

    // What the slice was told last; the input thread's.
    struct {
        int device = NoDevice;
        glm::vec2 onPanel{0};
        MouseEventArgs event;
    } mouse;
};

}
