#pragma once

#include "gl/GLScopes.h"

namespace osmara {

class Control;

// Moves the origin of drawing to the top left corner of a control for the lifetime of this object. It also keeps track
// of where the control is in the window, and which part of it is visible. Each override of Control::Render must begin
// with one.
class ControlDrawingScope {
public:
    explicit ControlDrawingScope(const Control& control);
    ControlDrawingScope(const Control& control, int left, int top);   // relative to the current origin
    ~ControlDrawingScope();
    ControlDrawingScope(const ControlDrawingScope&) = delete;
    ControlDrawingScope& operator=(const ControlDrawingScope&) = delete;

    // Call this after clipping the drawing to the area from (0, 0) to (width, height), so that controls outside it are
    // skipped.
    void SetVisibleArea(int width, int height);
    bool IsInVisibleArea(const Control& child) const;

    static const ControlDrawingScope* Current();   // of the calling thread; null while it draws no control

    const Control& control;
    const int x, y;   // GUI pixels from the window's top left corner

private:
    const ControlDrawingScope* const outer;
    struct Visible {
        int left, top, right, bottom;
    } visible;   // measured from the control's top left corner
    static Visible VisibleInParent(const ControlDrawingScope* parentScope);
    const PushedMatrix matrix;
};

}
