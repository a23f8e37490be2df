#pragma once

#include "foundation/Relaxed.h"
#include "gui/input/MouseEventArgs.h"

namespace osmara {

inline Relaxed<double> PannedPixels{0};   // how far the drag that goes on has moved the 2D view

inline constexpr double TremblePixels = 4;   // a hand that moved no further has still clicked

// A pan ends in a release as a click does: for the tools that must not take it for one.
inline bool EndsPan(const MouseEventArgs& event)
{
    return event.type == MouseEventArgs::LeftReleased && event.wasDragging && PannedPixels > TremblePixels;
}

}
