#pragma once

#include "foundation/Color.h"
#include "foundation/String.h"

#include <vector>

namespace osmara::content {

// The viewer's numbers of the body areas; 3 is not used.
enum Area { HeadAndNeck = 1, Chest = 2, MaleAbdomen = 4, Brain = 5, FemaleAbdomen = 6 };
inline constexpr Area areas[] = {HeadAndNeck, Chest, MaleAbdomen, Brain, FemaleAbdomen};
const char* AreaName(Area area);

// A region of the body: a heading of the report and a branch of the hierarchy.
struct Region {
    int id;
    const char* name;
};
const std::vector<Region>& Regions();

// A structure of the sample anatomy. Never change an id: documents that users have saved refer to it.
struct Structure {
    int id;
    String name;
    bool sided;   // there is one on the left and one on the right, with the same name
    Color color;
    int category;   // 0, or 1 when it lies inside another structure
    int region;
    std::vector<Area> areas;
    std::vector<String> aliases;

    bool IsIn(Area area) const;
};
const std::vector<Structure>& Structures();
const Structure& FindStructure(const char* name);   // throws if there is none
std::vector<const Structure*> StructuresOf(Area area);

// The id of a thin frame around the template, which the viewer shows while the user aligns template or scans.
inline constexpr int frameId = 5004664;

// Finds a region of the brain by its label in the atlas, without the side: "Thalamus" for "Thalamus_L".
const Structure& FindBrainRegion(const String& label);

}
