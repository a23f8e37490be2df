#pragma once

#include "foundation/String.h"
#include "vr/kit/Form3D.h"

namespace osmara {

class BlockLabel3D;

// A page with a scroller, and buttons that lead back and forth through the last ten.
class TextWindow3D : public Form3D {
public:
    using Form3D::Form3D;

    void BuildControls();   // once it has its size; needs OpenGL
    std::shared_ptr<BlockLabel3D> label;

    // From any thread, once the controls are built
    void SetText(const String& text);   // an empty one is a page too
    void PreviousPage() { TurnBy(-1); }
    void NextPage() { TurnBy(1); }
    void ForgetPages();

private:
    void TurnBy(int step);

    Relaxed<float> scrollPosition{0};

    // Guards the next two; held while the label takes a page, so that it shows the one that they name.
    Mutex pagesLock;
    std::vector<String> pages;   // oldest first
    int pageIndex = -1;
};

}
