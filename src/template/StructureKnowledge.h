#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace osmara {

struct DiagEntry;

// What the knowledge content tells about structures that a tool touches. That layer lies above this one and fills this
// in once, at start-up; until then no tool finds anything.
struct StructureKnowledge {
    std::function<const DiagEntry*(int32_t elementId)> findEntry;          // null when there is none
    std::function<std::vector<int32_t>(int32_t elementId)> relatedIds;     // reported along with it
    std::function<bool(const DiagEntry&)> namesSide;                       // its text tells left from right
    const DiagEntry* emptyEntry = nullptr;                                 // of related structures without one
};

void SetStructureKnowledge(StructureKnowledge knowledge);
StructureKnowledge GetStructureKnowledge();

}
