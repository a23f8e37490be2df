#pragma once

namespace osmara {

enum CursorShape {   // in the order of MainWindow::SetCursor
    ArrowCursor,
    IBeamCursor,
    WaitCursor,
    CrossCursor,
    UpArrowCursor,
    SizeNWSECursor,
    SizeNESWCursor,
    SizeWECursor,
    SizeNSCursor,
    SizeAllCursor,
    HandCursor,
    HelpCursor
};

void SetCursorShape(CursorShape shape);   // from any thread; it never waits

}
