#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace osmara {

struct DiagEntry;

// What the knowledge content tells about structures that a tool touches. That layer lies above this one and sets it
// once the content is loaded; until then no tool finds anything.
struct StructureKnowledge {
    std::function<const DiagEntry*(int32_t elementId)> findEntry = [](int32_t) { return nullptr; };   // null: has none
    std::function<std::vector<int32_t>(int32_t elementId)> relatedIds = [](int32_t) { return std::vector<int32_t>(); };
    std::function<bool(const DiagEntry&)> namesSide = [](const DiagEntry&) {
        return false;
    };                                       // left or right, in its text
    const DiagEntry* emptyEntry = nullptr;   // of a related structure that has none
};

void SetStructureKnowledge(StructureKnowledge knowledge);
std::shared_ptr<const StructureKnowledge> GetStructureKnowledge();

}
