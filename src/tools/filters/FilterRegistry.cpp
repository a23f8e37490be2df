#include "tools/filters/FilterRegistry.h"

#include "foundation/Mutex.h"

#include <ranges>

namespace osmara::FilterRegistry {
namespace {

Mutex lock;   // guards definitions
std::map<String, FilterDefinition> definitions;

}

void Add(const FilterDefinition& definition)
{
    MutexLock guard(lock);
    definitions[definition.name] = definition;
}

// For an unknown name, returns a definition without parameters, whose `run` is empty.
FilterDefinition FindOrInsert(const String& name)
{
    MutexLock guard(lock);
    return definitions[name];
}

std::vector<String> GetNames()
{
    MutexLock guard(lock);
    const auto names = definitions | std::views::keys;
    return {names.begin(), names.end()};
}

}
