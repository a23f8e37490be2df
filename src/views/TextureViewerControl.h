#pragma once

#include "gui/Control.h"
#include "views/RawTexture.h"

#include <atomic>
#include <optional>

namespace osmara {

class BodyArea;

// A texture of OpenGL's, as large as fits; the value under the pointer is its tooltip. Clicking it chooses the texture.
class TextureViewerControl : public Control {
public:
    // Without a size of its own the control takes that of the texture, but is never wider than it is told.
    TextureViewerControl(String name, int top, int left, int width, int height, bool keepsSize);

    boost::signals2::signal<void(unsigned texture)> chosen;   // on the mouse input thread

    Relaxed<unsigned> texture{0};

    // How the large picture is drawn.
    struct Options {
        int channel = -1;   // 0 to 3 for red to alpha as grey, -1 for all
        bool blended = true, upsideDown = false, inTexels = false;
    };
    std::optional<Options> options;   // main thread; a thumbnail has none

    bool TakeResized() { return resized.exchange(false); }   // whether the texture has another size since the last call
    void Inspect();                                          // main thread

    void SetBounds(int top, int left, int width, int height) override;
    void Draw() override;
    void OnMouseMove(MouseEventArgs& event) override;
    void OnLeftClick(MouseEventArgs& event) override;
    void OnRightDrag(MouseEventArgs& event) override;
    void OnMouseWheel(MouseEventArgs& event) override;

private:
    // As if it had happened at the matching point of the window: the picture may be that of the 3D view.
    void PassTo3DView(MouseEventArgs& event, void (BodyArea::*handler)(MouseEventArgs&, bool)) const;
    glm::dvec2 ShownSize() const;
    void DrawQuad(const glm::dvec2& size) const;
    void ShowValueUnderPointer(const glm::dvec2& size);

    const bool keepsSize;
    TextureInfo info;                                 // main thread
    Relaxed<int> textureWidth{0}, textureHeight{0};   // as of the last look
    std::atomic<bool> resized = false;
    Relaxed<float> mouseX{0}, mouseY{0};   // from the control's corner
};

}
