#include "search/StructureSearch.h"

#include <algorithm>
#include <optional>

namespace osmara {

using Structure = StructureIndex::Structure;

String FormatNameWithAliases(const SearchMatch& match)
{
    const Element& element = *match.element;
    return match.aliasIndex < 0 ? element.name : element.name + " aka " + element.aliases[match.aliasIndex];
}

// --- While typing

// Returns the structure if a complete id was typed, such as "5000123". All ids of the library have this form.
static std::optional<Structure> FindById(const String& typed)
{
    const bool isId = typed.size() == 7 && typed[0] == '5' && typed.IsInteger();
    if (!isId)
        return {};
    constexpr bool create = false;
    const auto element = ElementManager::GetElement(typed.ToInt(), create);
    return element && element->searchable ? std::optional<Structure>(element) : std::nullopt;
}

// Returns the index of the first alias that contains the text, to show the user why the structure was found. Returns -1
// if the name itself contains it, or if no alias does.
static int FindMatchingAlias(const Structure& structure, const String& typed)
{
    const auto containsTyped = [&](const String& name) { return name.Find(typed) != String::npos; };
    if (containsTyped(structure.lowerName))
        return -1;
    const auto& aliases = structure.lowerAliases;
    const auto found = std::ranges::find_if(aliases, containsTyped);
    return found == aliases.end() ? -1 : static_cast<int>(found - aliases.begin());
}

static void SortByName(std::vector<const Structure*>& structures)   // and by id if several have the same name
{
    std::ranges::sort(structures, [](const Structure* a, const Structure* b) {
        const int order = a->lowerName.compare(b->lowerName);
        return order != 0 ? order < 0 : a->element->id < b->element->id;
    });
}

std::vector<SearchMatch> FindSuggestions(const StructureIndex& index, const String& text, int maxRows,
                                         const SuggestionRules& rules)
{
    const String typed = text.ToLower();
    const std::vector<Structure>& structures = index.Structures();
    std::vector<const Structure*> found;   // first only those with a name that starts with the text
    const std::optional<Structure> structureWithId = rules.findsIds ? FindById(typed) : std::nullopt;
    if (structureWithId)
        found.push_back(&*structureWithId);

    enum Match : char { NoMatch, Contains, StartsWith };
    std::vector<Match> bestMatches(structures.size(), NoMatch);   // of all names of a structure
    for (const auto& [name, structureIndex] : index.Names()) {
        if (bestMatches[structureIndex] == StartsWith)   // it was found by another name
            continue;
        const size_t position = name.Find(typed);
        if (position == String::npos)
            continue;
        const bool startsWithTyped = position == 0;
        bestMatches[structureIndex] = startsWithTyped ? StartsWith : Contains;
        if (startsWithTyped)
            found.push_back(&structures[structureIndex]);
        const bool hasFarTooMany = static_cast<int>(found.size()) > 2 * maxRows;
        if (hasFarTooMany)   // the user must type more anyway, so don't take longer
            break;
    }
    SortByName(found);

    if (static_cast<int>(found.size()) < maxRows) {
        std::vector<const Structure*> containing;
        for (size_t i = 0; i < structures.size(); ++i)
            if (bestMatches[i] == Contains)
                containing.push_back(&structures[i]);
        SortByName(containing);
        found.insert(found.end(), containing.begin(), containing.end());
    }

    std::vector<SearchMatch> rows;
    rows.reserve(found.size());
    for (const Structure* const structure : found) {
        // A structure may have been found by its id and by its name, too.
        const bool isListedById =
            structureWithId && structure != &*structureWithId && structure->element == structureWithId->element;
        if (!isListedById)
            rows.push_back({structure->element, rules.showsAliases ? FindMatchingAlias(*structure, typed) : -1});
    }
    return rows;
}

// --- The full search

namespace {

enum Section { Absolute, Close, Partial, Missed };

// Returns the section of the results for a name. All texts are in lower case.
Section RankMatch(const String& name, const std::vector<String>& words)
{
    bool containsAll = true, containsAny = false, startsWithOne = false;
    for (const String& word : words) {
        const size_t position = name.Find(word);
        const bool isFound = position != String::npos;
        containsAll &= isFound;
        containsAny |= isFound;
        startsWithOne |= position == 0;
    }
    if (containsAll)
        return startsWithOne ? Absolute : Close;
    return containsAny ? Partial : Missed;
}

// The structures are already sorted by name. This only sorts those with the same name: the smallest first, and by id if
// they have the same size.
void SortNamesakes(std::vector<const Structure*>& structures)
{
    const auto volumeAndId = [](const Structure* structure) {
        return std::pair(structure->element->GetVolume(), structure->element->id);
    };
    auto first = structures.begin();
    while (first != structures.end()) {
        const auto hasOtherName = [&](const Structure* other) { return other->name != (*first)->name; };
        const auto end = std::find_if(first + 1, structures.end(), hasOtherName);
        if (end - first > 1)   // otherwise its volume isn't needed
            std::ranges::sort(first, end, {}, volumeAndId);
        first = end;
    }
}

}

SearchResults FindStructures(const StructureIndex& index, const String& text)
{
    const std::vector<String> words = text.ToLower().Split(' ');
    std::vector<Section> bestSections(index.Structures().size(), Missed);   // for each structure, by all its names
    for (const auto& [name, structureIndex] : index.Names()) {
        Section& best = bestSections[structureIndex];
        best = std::min(best, RankMatch(name, words));   // the best section has the smallest number
    }

    std::vector<const Structure*> structuresOf[Missed + 1];   // of each section
    for (size_t i = 0; i < bestSections.size(); ++i)
        structuresOf[bestSections[i]].push_back(&index.Structures()[i]);
    SearchResults results;
    std::vector<SearchMatch>* const lists[] = {&results.absolute, &results.close, &results.partial};
    for (const Section section : {Absolute, Close, Partial}) {
        SortNamesakes(structuresOf[section]);
        for (const Structure* const structure : structuresOf[section])
            lists[section]->push_back({structure->element});
    }
    return results;
}

// --- The page

String SearchPageTitle(const String& text)
{
    return "Your search for " + text + " returned the follow results: \n\n";
}

String MakeSearchPage(const String& text, const SearchResults& results)
{
    const struct {
        const char* heading;
        const std::vector<SearchMatch>& matches;
    } sections[] = {
        {"Absolute matches: \n", results.absolute},
        {"Close matches: \n", results.close},
        {"Partial matches: \n", results.partial},
    };
    String page = SearchPageTitle(text);
    for (const auto& [heading, matches] : sections) {
        if (matches.empty())
            continue;
        page += "\n\n<HR>\n\n";   // a horizontal line
        page += heading;
        for (const SearchMatch& match : matches)   // a link to each structure, such as "<{5000123, Spleen}>"
            page.append("\t<{")
                .append(String(match.element->id))
                .append(", ")
                .append(FormatNameWithAliases(match))
                .append("}>\n");
    }
    return page;
}

}
