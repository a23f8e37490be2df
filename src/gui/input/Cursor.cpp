#include "gui/input/Cursor.h"

#include "platform/Window.h"

#include <atomic>

namespace osmara {

static std::atomic<int> currentShape{ArrowCursor};

// Any thread. The window is only asked for a new cursor if the shape changes. Numbers that are no CursorShape have no
// effect.
void SetCursorShape(int shape)
{
    const int previousShape = currentShape.exchange(shape);
    constexpr int firstShape = ArrowCursor, lastShape = HelpCursor;
    const bool isKnownShape = shape >= firstShape && shape <= lastShape;
    if (shape != previousShape && isKnownShape)
        MainWindow::SetCursor(shape);
}

}
