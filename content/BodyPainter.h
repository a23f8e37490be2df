#pragma once

#include "AreaModel.h"
#include "Solid.h"

namespace osmara::content {

// What a tissue looks like on a CT with contrast medium, in Hounsfield units.
struct Tissue {
    double density;
    double rimDensity = 0, rimMm = 0;   // bone has a hard rim, gut a wall
    double gasFrontY = -1e9;            // gas collects in front of this level
    double fatStreaks = 0;              // 1: muscle with layers of fat between its bundles
    double mottle = 0;                  // uneven contents, in Hounsfield units
};

enum class Side { Middle, Left, Right };

// One part of the body. Earlier parts win where two overlap.
struct Part {
    const char* structure;   // null: only seen in the picture
    Side side;
    Solid solid;
    Tissue tissue;
    bool exclusive = true;   // shares its room with no other exclusive part; false for what holds or fills others
};

struct PaintSettings {
    glm::dvec3 corner;         // where the grid's first corner lies in the parts' space
    double displacementMm = 3;   // how far shapes are bent; 0 keeps them exact
};

AreaModel PaintBody(Area area, const Grid& grid, const std::vector<Part>& parts, const PaintSettings& settings);

}
