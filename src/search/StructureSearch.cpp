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

namespace {

// The structures with a name that contains the typed text. If it is at the start of one of their names, they are in the
// first list, otherwise in the second.
struct FoundByName {
    std::vector<const Structure*> atStart, elsewhere;
};

enum class TextPosition : char { NotFound, Elsewhere, AtStart };

TextPosition FindPosition(const String& name, const String& typed)
{
    const size_t position = name.Find(typed);
    if (position == String::npos)
        return TextPosition::NotFound;
    return position == 0 ? TextPosition::AtStart : TextPosition::Elsewhere;
}

// Ends early when there are more than `maxAtStart` structures in the list `atStart`: then `elsewhere` stays empty.
FoundByName FindByName(const StructureIndex& index, const String& typed, int maxAtStart)
{
    const std::vector<Structure>& structures = index.Structures();
    std::vector<TextPosition> bestPositions(structures.size(), TextPosition::NotFound);   // in all names of a structure
    FoundByName found;
    for (const auto& [name, structureIndex] : index.Names()) {
        TextPosition& bestPosition = bestPositions[structureIndex];
        if (bestPosition == TextPosition::AtStart)   // the structure was listed under another name
            continue;
        const TextPosition position = FindPosition(name, typed);
        if (position == TextPosition::NotFound)
            continue;
        bestPosition = position;
        if (position == TextPosition::AtStart)
            found.atStart.push_back(&structures[structureIndex]);
        if (static_cast<int>(found.atStart.size()) > maxAtStart)
            return found;   // these alone fill the rows
    }
    // Only now is it certain that none of their other names starts with the text.
    for (size_t i = 0; i < structures.size(); ++i)
        if (bestPositions[i] == TextPosition::Elsewhere)
            found.elsewhere.push_back(&structures[i]);
    return found;
}

// Adds the structure whose id the user has typed. If its name contains the id, it was found already: don't list it
// twice.
void AddStructureWithId(FoundByName& found, const Structure& structure)
{
    const auto isSame = [&](const Structure* other) { return other->element == structure.element; };
    std::erase_if(found.atStart, isSame);
    std::erase_if(found.elsewhere, isSame);
    found.atStart.push_back(&structure);
}

}

// Returns the structures with a name that starts with the text and, if they don't fill the rows, also the others. Both
// groups are sorted by name.
static std::vector<const Structure*> ListByRelevance(FoundByName found, int maxRows)
{
    std::vector<const Structure*> listed = std::move(found.atStart);
    SortByName(listed);
    const bool hasRoomLeft = static_cast<int>(listed.size()) < maxRows;
    if (hasRoomLeft) {
        SortByName(found.elsewhere);
        listed.insert(listed.end(), found.elsewhere.begin(), found.elsewhere.end());
    }
    return listed;
}

std::vector<SearchMatch> FindSuggestions(const StructureIndex& index, const String& text, int maxRows,
                                         const SuggestionRules& rules)
{
    const String typed = text.ToLower();
    // If there are far too many, the user must type more anyway, so don't take longer.
    const int maxAtStart = 2 * maxRows;
    FoundByName found = FindByName(index, typed, maxAtStart);
    const std::optional<Structure> structureWithId = rules.findsIds ? FindById(typed) : std::nullopt;
    if (structureWithId)
        AddStructureWithId(found, *structureWithId);

    std::vector<SearchMatch> rows;
    for (const Structure* const structure : ListByRelevance(std::move(found), maxRows)) {
        const int aliasIndex = rules.showsAliases ? FindMatchingAlias(*structure, typed) : -1;   // -1: show no alias
        rows.push_back({structure->element, aliasIndex});
    }
    return rows;
}

// --- The full search

namespace {

// How well a name matches the words that were typed: the best first. See SearchResults.
enum Section { Absolute, Close, Partial, Missed };

// Returns the section of the results to which a name belongs. All texts are in lower case.
Section RankMatch(const String& name, const std::vector<String>& words)
{
    // Searches for each word only once: this runs for each name of the library.
    bool hasAll = true, hasAny = false, startsWithOne = false;
    for (const String& word : words) {
        const size_t position = name.Find(word);
        const bool isInName = position != String::npos;
        hasAll &= isInName;
        hasAny |= isInName;
        startsWithOne |= position == 0;
    }
    if (hasAll)
        return startsWithOne ? Absolute : Close;
    return hasAny ? Partial : Missed;
}

// The index is sorted by name, so this only sorts the structures that have the same name: the smallest comes first.
void SortNamesakes(std::vector<const Structure*>& structures)
{
    const auto volumeAndId = [](const Structure* structure) {
        return std::pair(structure->element->GetVolume(), structure->element->id);
    };
    for (auto first = structures.begin(); first != structures.end();) {
        const auto hasOtherName = [&](const Structure* other) { return other->name != (*first)->name; };
        const auto last = std::find_if(first + 1, structures.end(), hasOtherName);
        if (last - first > 1)
            std::ranges::sort(first, last, {}, volumeAndId);
        first = last;
    }
}

// Returns the section of each structure: the best one in which any of its names belongs.
std::vector<Section> FindSections(const StructureIndex& index, const std::vector<String>& words)
{
    std::vector<Section> sections(index.Structures().size(), Missed);
    for (const auto& [name, structureIndex] : index.Names()) {
        Section& best = sections[structureIndex];
        best = std::min(best, RankMatch(name, words));   // the best section has the smallest number
    }
    return sections;
}

// Returns the structures of one section.
std::vector<SearchMatch> ListSection(const StructureIndex& index, const std::vector<Section>& sections, Section listed)
{
    std::vector<const Structure*> structures;
    for (size_t i = 0; i < sections.size(); ++i)
        if (sections[i] == listed)
            structures.push_back(&index.Structures()[i]);
    SortNamesakes(structures);

    std::vector<SearchMatch> matches;
    for (const Structure* const structure : structures)
        matches.push_back({structure->element});
    return matches;
}

}

// Searches for the words of the text. RankMatch decides which names belong to which of the three sections.
SearchResults FindStructures(const StructureIndex& index, const String& text)
{
    const std::vector<Section> sections = FindSections(index, text.ToLower().Split(' '));
    return {.absolute = ListSection(index, sections, Absolute),
            .close = ListSection(index, sections, Close),
            .partial = ListSection(index, sections, Partial)};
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
