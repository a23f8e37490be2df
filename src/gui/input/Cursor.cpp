#include "gui/input/Cursor.h"

#include "platform/Window.h"

#include <atomic>

namespace osmara {

static std::atomic<int> currentShape{ArrowCursor};

void SetCursorShape(int shape)
{
    if (currentShape.exchange(shape) != shape && shape >= ArrowCursor && shape <= HelpCursor)
        MainWindow::SetCursor(shape);
}

}
