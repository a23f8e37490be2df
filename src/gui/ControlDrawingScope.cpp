#include "gui/ControlDrawingScope.h"

#include "gui/Control.h"

#include <GL/glew.h>
#include <algorithm>

namespace osmara {

static thread_local const ControlDrawingScope* current = nullptr;

ControlDrawingScope::ControlDrawingScope(const Control& control)
    : ControlDrawingScope(control, control.left, control.top)
{
}

ControlDrawingScope::ControlDrawingScope(const Control& control, int left, int top)
    : control(control), x(current ? current->x + left : left), y(current ? current->y + top : top), outer(current)
{
    constexpr int far = 1 << 30;
    visible = outer ? outer->visible : Visible{-far, -far, far, far};
    visible = {visible.left - left, visible.top - top, visible.right - left, visible.bottom - top};
    glTranslated(left, top, 0);
    current = this;
}

ControlDrawingScope::~ControlDrawingScope()
{
    current = outer;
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
    return current;
}

}
