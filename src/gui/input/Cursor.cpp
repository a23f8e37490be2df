#include "gui/input/Cursor.h"

#include "platform/Window.h"

#include <atomic>

namespace osmara {

static std::atomic<int> currentShape{ArrowCursor};

// Any thread. The window is only asked for a new cursor if the shape changes. Unknown shapes have no effect.
void SetCursorShape(int shape)
{
    const int previousShape = currentShape.exchange(shape);
    const bool isKnownShape = shape >= ArrowCursor && shape <= HelpCursor;
    if (shape != previousShape && isKnownShape)
        MainWindow::SetCursor(shape);
}

}
