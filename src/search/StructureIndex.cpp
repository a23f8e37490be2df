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

StructureIndex::StructureIndex(std::shared_ptr<const ElementManager::NameMap> names) : source(std::move(names))
{
    std::unordered_map<std::shared_ptr<Element>, size_t> places;
    for (const auto& [name, element] : *source)
        if (element && element->searchable && places.try_emplace(element).second)
            structures.emplace_back(element);
    std::ranges::stable_sort(structures, {}, &Structure::name);
    for (size_t i = 0; i < structures.size(); ++i)
        places[structures[i].element] = i;

    searchNames.reserve(source->size());
    for (const auto& [name, element] : *source)
        if (const auto place = places.find(element); place != places.end())
            searchNames.push_back({name.ToLower(), place->second});
}

std::shared_ptr<const StructureIndex> StructureIndex::Current()
{
    static constinit Mutex lock;   // guards current
    static std::shared_ptr<const StructureIndex> current;
    const auto names = ElementManager::GetElementsByName();
    MutexLock guard(lock);
    if (!current || current->source != names)
        current = std::make_shared<StructureIndex>(names);
    return current;
}

}
