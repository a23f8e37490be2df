#pragma once

#include "gl/mesh/MeshSlicer.h"

namespace osmara {

// Many programs fill each contour by itself, and would fill a hole that has one of its own. So each hole becomes part
// of the loop around it, by a way there and back on the same line, and runs against it: inside is the same for those
// that count crossings and those that count turns. An island in a hole stays a loop. So do the smallest
// loops where there are hundreds, and all where one is open.
SliceLoops JoinHoles(SliceLoops loops);

}
