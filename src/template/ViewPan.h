#pragma once

#include "foundation/Relaxed.h"
#include "gui/input/MouseEventArgs.h"

namespace osmara {

inline Relaxed<double> PannedPixels{0};   // how far the drag that goes on has moved the 2D view

// A pan ends in a release as a click does: for the tools that must not take it for one. A hand that only trembles has
// still clicked.
inline bool EndsPan(const MouseEventArgs& event)
{
    constexpr double tremble = 4;
    return event.type == MouseEventArgs::LeftReleased && event.wasDragging && PannedPixels > tremble;
}

}
