#include "search/StructureIndex.h"

#include "foundation/Mutex.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace osmara {

StructureIndex::Structure::Structure(std::shared_ptr<Element> newElement)
    : element(std::move(newElement)), name(element->GetName()), lowerName(element->name.ToLower())
{
    for (const String& alias : element->aliases)
        lowerAliases.push_back(alias.ToLower());
}

// Returns each searchable structure once, sorted by name. `names` contains it under all its names.
static std::vector<StructureIndex::Structure> FindSearchableStructures(const ElementManager::NameMap& names)
{
    std::vector<StructureIndex::Structure> structures;
    std::unordered_set<std::shared_ptr<Element>> known;
    for (const auto& [name, element] : names) {
        if (!element || !element->searchable)
            continue;
        const bool isNew = known.insert(element).second;
        if (isNew)
            structures.emplace_back(element);
    }
    std::ranges::stable_sort(structures, {}, &StructureIndex::Structure::name);
    return structures;
}

// Lists the structures, and all names by which they can be found.
StructureIndex::StructureIndex(std::shared_ptr<const ElementManager::NameMap> names)
    : source(std::move(names)), structures(FindSearchableStructures(*source))
{
    std::unordered_map<std::shared_ptr<Element>, size_t> indices;   // of the elements in `structures`
    for (size_t i = 0; i < structures.size(); ++i)
        indices[structures[i].element] = i;

    searchNames.reserve(source->size());
    for (const auto& [name, element] : *source)
        if (const auto entry = indices.find(element); entry != indices.end())
            searchNames.push_back({.lower = name.ToLower(), .structure = entry->second});
}

// Makes a new index if the structures were loaded again since the last call.
std::shared_ptr<const StructureIndex> StructureIndex::Current()
{
    static constinit Mutex lock;   // guards current
    static std::shared_ptr<const StructureIndex> current;
    const auto names = ElementManager::GetElementsByName();
    MutexLock guard(lock);
    const bool isOutdated = !current || current->source != names;
    if (isOutdated)
        current = std::make_shared<StructureIndex>(names);
    return current;
}

}
