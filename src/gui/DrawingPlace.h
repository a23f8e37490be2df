#pragma once

#include "gl/GLScopes.h"

namespace osmara {

class Control;

// Moves the drawing to a control's corner, for as long as this object lives, and knows meanwhile where in the window
// that is and what can be seen of it. Whoever overrides Control::Render begins with one.
class DrawingPlace {
public:
    explicit DrawingPlace(const Control& control);
    DrawingPlace(const Control& control, int left, int top);   // relative to the place in force
    ~DrawingPlace();
    DrawingPlace(const DrawingPlace&) = delete;
    DrawingPlace& operator=(const DrawingPlace&) = delete;

    // Nothing outside (0, 0) to (width, height) will be seen: the caller clips the drawing itself.
    void SeeOnly(int width, int height);
    bool CanSee(const Control& child) const;

    static const DrawingPlace* Current();   // of the calling thread; null while it draws no control

    const Control& control;
    const int x, y;   // GUI pixels from the window's top left corner

private:
    const DrawingPlace* const outer;
    struct Visible {
        int left, top, right, bottom;
    } visible;
    const PushedMatrix matrix;
};

}
