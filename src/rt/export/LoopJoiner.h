#pragma once

#include "gl/mesh/MeshSlicer.h"

namespace osmara {

// Joins each hole to the loop around it, because many programs would fill a hole that is a contour of its own. The
// joined contour runs along a line to the hole, around it, and back along the same line. Islands in holes remain
// separate loops, and so do all but the hundred largest loops. If any loop is open, nothing is joined.
SliceLoops JoinHoles(SliceLoops loops);

}
