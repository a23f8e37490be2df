#include "AreaModel.h"

#include "Body.h"
#include "BrainScan.h"

namespace osmara::content {

// The point of the body that is at the grid's lowest x, y and z, in the coordinates of Body.h. The body's midline, x =
// 0, is in the middle of each grid. The brain has no such corner, because it isn't cut from that body.
static glm::dvec3 CornerOf(Area area)
{
    const glm::dvec3 extentMm = GridOf(area).ExtentMm();
    const double lowestZ = area == HeadAndNeck ? 560 : area == Chest ? 320 : 0;
    return {-extentMm.x / 2, -extentMm.y / 2, lowestZ};
}

// The number of voxels along x, y and z, and their size in millimetres.
Grid GridOf(Area area)
{
    switch (area) {
    case HeadAndNeck:
        return {{240, 250, 150}, {1, 1, 2}};
    case Chest:
        return {{312, 208, 116}, {1.25, 1.25, 2.5}};
    case Brain:   // as in the files that ReadBrain reads
        return {{181, 217, 181}, {1, 1, 1}};
    default:   // the abdomen of either sex
        return {{320, 208, 176}, {1.25, 1.25, 2.5}};
    }
}

// The brain is a real scan. All other areas are cut from a described body, of which only the abdomen has two versions.
AreaModel MakeArea(Area area)
{
    if (area == Brain)
        return ReadBrain(GridOf(Brain));
    const Sex sex = area == FemaleAbdomen ? Sex::Female : Sex::Male;
    return PaintBody(area, GridOf(area), DescribeBody(sex), PaintSettings{.corner = CornerOf(area)});
}

}
