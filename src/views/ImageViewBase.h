#pragma once

#include "foundation/Relaxed.h"
#include "gl/textures/GLTexture.h"
#include "gui/Control.h"

#include <boost/signals2/signal.hpp>

namespace osmara {

// Shows one flat image, as large as it fits, on black. A subclass knows where the image comes from and how dragging and
// the wheel change it.
class ImageViewBase : public Control {
public:
    ImageViewBase(String name, int top, int left, int width, int height);

    using ViewSignal = boost::signals2::signal<void(std::shared_ptr<ImageViewBase>)>;
    ViewSignal ImageChanged;     // a right drag or the wheel asked for another image, also where there is none left
    ViewSignal DisplayChanged;   // a left drag changed threshold or window

    Relaxed<float> minimumValue{0}, maximumValue{0};   // of the image shown

    // Puts the current image into the texture. Main thread.
    virtual void RenderToTexture() = 0;

    void OnUpdate() override;
    void Draw() override;
    void OnLeftClick(MouseEventArgs& event) override { event.handled = true; }

protected:
    GLTexture texture;
    double pixelHeight = 1;   // of a pixel of the texture that is 1 wide
};

}
