#pragma once

#include "search/StructureIndex.h"

namespace osmara {

// A structure that was found.
struct SearchMatch {
    std::shared_ptr<Element> element;
    int aliasIndex = -1;   // of the alias that explains why it was found; -1 for its own name
};

// "Left kidney", or "Left kidney aka Ren sinister".
String FormatNameWithAliases(const SearchMatch& match);

// What is offered while somebody types: the structures of which a search name starts with the text, then, when those
// fill fewer than `maxRows` rows, all that hold it further in. Each of the two blocks is in the order of the names, and
// each structure comes once. Many matches give more rows than can be shown, but not all of them.
struct SuggestionRules {
    bool findsIds = true;       // a typed id of a structure finds it
    bool showsAliases = true;   // when only an alias holds the text
};
std::vector<SearchMatch> FindSuggestions(const StructureIndex& index, const String& text, int maxRows,
                                         const SuggestionRules& rules = {});

// The matches of a full search, word by word. Each structure comes once, in the best section that one of its names
// deserves, in the order of the names; of two with one name the smaller comes first.
struct SearchResults {
    std::vector<SearchMatch> absolute;   // all words, one of them at the very start
    std::vector<SearchMatch> close;      // all words
    std::vector<SearchMatch> partial;    // some words
};
SearchResults FindStructures(const StructureIndex& index, const String& text);

// The results as a page of the hypertext viewer, with a link for each structure.
String SearchPageTitle(const String& text);
String MakeSearchPage(const String& text, const SearchResults& results);

}
