#pragma once

#include "structures/ElementManager.h"

#include <memory>
#include <vector>

namespace osmara {

// All structures that may be found, under all their search names, made ready for quick searches: every text is trimmed
// or lower-cased once. It never changes; a new library brings a new index.
class StructureIndex {
public:
    explicit StructureIndex(std::shared_ptr<const ElementManager::NameMap> names);

    // That of the registry. Empty until the library is read; another object as soon as it is. Any thread.
    static std::shared_ptr<const StructureIndex> Current();

    struct Structure {
        explicit Structure(std::shared_ptr<Element> element);

        std::shared_ptr<Element> element;
        String name;        // trimmed
        String lowerName;   // as it is stored
        std::vector<String> lowerAliases;
    };
    struct SearchName {
        String lower;
        size_t structure;   // its place in Structures()
    };
    const std::vector<Structure>& Structures() const { return structures; }   // in the order of their names
    const std::vector<SearchName>& Names() const { return searchNames; }      // in the order in which they are written

private:
    const std::shared_ptr<const ElementManager::NameMap> source;
    std::vector<Structure> structures;
    std::vector<SearchName> searchNames;
};

}
