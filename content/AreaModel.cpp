#include "AreaModel.h"

#include "Body.h"
#include "BrainScan.h"

namespace osmara::content {

// The corner of an area's box with the lowest coordinates, in the coordinates of Body.h.
static glm::dvec3 CornerOf(Area area)
{
    switch (area) {
    case HeadAndNeck:
        return {-120, -125, 560};
    case Chest:
        return {-195, -130, 320};
    default:
        return {-200, -130, 0};
    }
}

Grid GridOf(Area area)
{
    switch (area) {
    case HeadAndNeck:
        return {{240, 250, 150}, {1, 1, 2}};
    case Chest:
        return {{312, 208, 116}, {1.25, 1.25, 2.5}};
    case Brain:
        return {{181, 217, 181}, {1, 1, 1}};
    default:
        return {{320, 208, 176}, {1.25, 1.25, 2.5}};
    }
}

AreaModel MakeArea(Area area)
{
    if (area == Brain)
        return ReadBrain(GridOf(Brain));
    return PaintBody(area, GridOf(area), DescribeBody(area == FemaleAbdomen ? Sex::Female : Sex::Male),
                     {CornerOf(area)});
}

}
