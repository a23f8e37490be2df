#pragma once

#include "registration/KeyView.h"

namespace osmara {

// The main 3D view in small: the same camera, the same mouse. The picture keeps the window's shape, with empty bands
// where the control has another.
class BodyArea3DView : public KeyView {
public:
    // Each view has a framebuffer of its own size, named after both texts.
    BodyArea3DView(String name, int top, int left, int width, int height, const String& framebufferName);

    MouseEventArgs ToWindowEvent(MouseEventArgs event) const;   // as if the picture filled the window

    void OnUpdate() override;
    void OnMouseMove(MouseEventArgs& event) override;
    void OnLeftClick(MouseEventArgs& event) override;
    void OnRightClick(MouseEventArgs& event) override;
    void OnLeftDrag(MouseEventArgs& event) override;
    void OnRightDrag(MouseEventArgs& event) override;
    void OnMouseWheel(MouseEventArgs& event) override;

private:
    glm::dvec2 GetPictureSize() const;
    glm::dvec2 GetPictureCorner() const;
    void DrawPicture(const FrameBufferObject& picture) const override;
    bool MustWait();
    void Forward(MouseEventArgs& event, void (BodyArea::*handler)(MouseEventArgs&, bool));

    // Main thread; milliseconds
    int64_t renderTime = 0;     // that the last picture took
    int64_t waitingSince = 0;   // its end, or the last moment at which the 2D views were left alone
    int64_t seenEventTime = 0;
};

}
