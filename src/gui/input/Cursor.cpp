#include "gui/input/Cursor.h"

#include "platform/Window.h"

#include <atomic>

namespace osmara {

static std::atomic<CursorShape> currentShape{ArrowCursor};

// The window is only asked for a new cursor if the shape changes.
void SetCursorShape(CursorShape shape)
{
    const CursorShape previousShape = currentShape.exchange(shape);
    if (shape != previousShape)
        MainWindow::SetCursor(shape);
}

}
