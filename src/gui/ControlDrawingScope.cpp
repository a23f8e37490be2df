#include "gui/ControlDrawingScope.h"

#include "gui/Control.h"

#include <GL/glew.h>
#include <algorithm>

namespace osmara {

static thread_local const ControlDrawingScope* currentScope = nullptr;   // the innermost one

ControlDrawingScope::ControlDrawingScope(const Control& control)
    : ControlDrawingScope(control, control.left, control.top)
{
}

// What is visible while the parent is being drawn, measured from the parent's origin. Without a parent, that is
// everything.
ControlDrawingScope::Visible ControlDrawingScope::VisibleInParent(const ControlDrawingScope* parentScope)
{
    constexpr int unlimited = 1 << 30;   // an offset can still be added without an overflow
    return parentScope ? parentScope->visible : Visible{-unlimited, -unlimited, unlimited, unlimited};
}

// Moves OpenGL's origin by (left, top) until this object is destroyed: its member `matrix` has saved the previous
// origin, and restores it. The scopes of a thread are nested: `outer` is that in which the parent is being drawn, or
// null.
ControlDrawingScope::ControlDrawingScope(const Control& control, int left, int top)
    : control(control), x(currentScope ? currentScope->x + left : left), y(currentScope ? currentScope->y + top : top),
      outer(currentScope)
{
    const Visible inParent = VisibleInParent(outer);
    visible = {inParent.left - left, inParent.top - top, inParent.right - left, inParent.bottom - top};
    glTranslated(left, top, 0);
    currentScope = this;
}

ControlDrawingScope::~ControlDrawingScope()
{
    currentScope = outer;
}

void ControlDrawingScope::SetVisibleArea(int width, int height)
{
    visible = {std::max(visible.left, 0), std::max(visible.top, 0), std::min(visible.right, width),
               std::min(visible.bottom, height)};
}

bool ControlDrawingScope::IsInVisibleArea(const Control& child) const
{
    const int left = child.left, top = child.top;
    return left < visible.right && top < visible.bottom && left + child.width > visible.left &&
           top + child.height > visible.top;
}

const ControlDrawingScope* ControlDrawingScope::Current()
{
    return currentScope;
}

}
