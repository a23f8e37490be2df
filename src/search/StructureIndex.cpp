#include "search/StructureIndex.h"

#include "foundation/Mutex.h"

#include <algorithm>

namespace osmara {

StructureIndex::Structure::Structure(std::shared_ptr<Element> newElement)
    : element(std::move(newElement)), name(element->GetName()), lowerName(element->name.ToLower())
{
    for (const String& alias : element->aliases)
        lowerAliases.push_back(alias.ToLower());
}

// `names` contains each structure under all its names. The index lists it once, together with the names by which it can
// be found. Structures that are not searchable are left out.
StructureIndex::StructureIndex(std::shared_ptr<const ElementManager::NameMap> names) : source(std::move(names))
{
    std::unordered_map<std::shared_ptr<Element>, size_t> indices;   // of the elements in `structures`
    for (const auto& [name, element] : *source) {
        if (!element || !element->searchable)
            continue;
        const bool isNew = indices.try_emplace(element).second;   // its index is only known after sorting
        if (isNew)
            structures.emplace_back(element);
    }
    std::ranges::stable_sort(structures, {}, &Structure::name);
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
