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

// Moves OpenGL's origin by (left, top) until this object is destroyed. The scopes of a thread are nested: the outer one
// is that in which the parent is being drawn. Its position and its visible area are converted to the new origin.
// Without an outer scope, everything counts as visible.
ControlDrawingScope::ControlDrawingScope(const Control& control, int left, int top)
    : control(control), x(currentScope ? currentScope->x + left : left), y(currentScope ? currentScope->y + top : top),
      outer(currentScope)
{
    constexpr int unlimited = 1 << 30;   // an offset can still be added without an overflow
    const Visible outerArea = outer ? outer->visible : Visible{-unlimited, -unlimited, unlimited, unlimited};
    visible = {outerArea.left - left, outerArea.top - top, outerArea.right - left, outerArea.bottom - top};
    glTranslated(left, top, 0);   // `matrix` undoes this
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
