#include "findings/Report.h"

#include <algorithm>
#include <limits>
#include <map>
#include <utility>

namespace osmara {

namespace {

// The heading id of findings without an entry. There is no such heading, so the report leaves them out.
constexpr int32_t NoHeading = std::numeric_limits<int32_t>::max();

int32_t ElementIdOf(const OverlapInfo& finding)
{
    constexpr int32_t afterAllOthers = std::numeric_limits<int32_t>::max();
    return finding.element ? finding.element->id : afterAllOthers;
}

// The text of the finding's entry, which must exist. If the text is empty, the structure's name takes its place.
String EntryTextOf(const OverlapInfo& finding)
{
    const String& text = finding.entry->text;
    const bool needsName = text.empty() && finding.element;
    return needsName ? finding.element->GetName() : text;
}

// Findings by the id of their heading, in the order of the report. The user can change this order, so make the map
// again for each report, and never store it.
using FindingsByHeading = std::map<int32_t, std::vector<OverlapInfo>, bool (*)(int32_t, int32_t)>;

// A finding's entry is what the report says about its structure.
FindingsByHeading GroupByHeading(const std::vector<OverlapInfo>& findings)
{
    FindingsByHeading groups(DiagHeaderLess);
    for (OverlapInfo& finding : ReportableFindings(findings)) {
        const int32_t headingId = finding.entry ? finding.entry->headingId : NoHeading;
        groups[headingId].push_back(std::move(finding));
    }
    return groups;
}

bool IsHeadingOnTab(int32_t headingId, int32_t tabId)
{
    const auto [first, last] = Diagnostics().tabHeadings.equal_range(tabId);
    return std::any_of(first, last, [&](const auto& tabAndHeading) { return tabAndHeading.second == headingId; });
}

// A structure that is touched on both sides gets a row for each side if its text names the side, and otherwise one row.
std::vector<ReportRow> MakeRows(std::vector<OverlapInfo> findings)
{
    RemoveDuplicateFindings(findings);
    std::vector<ReportRow> rows;
    const auto addRow = [&](const OverlapInfo& finding, int32_t sides) {
        String text = FormatEntryText({sides, finding.element, finding.entry});
        if (!text.empty())
            rows.push_back({finding.element, std::move(text)});
    };
    for (const OverlapInfo& finding : findings) {
        const bool needsRowForEachSide =
            finding.sides == OverlapInfo::Both && finding.entry && MentionsSide(*finding.entry);
        if (needsRowForEachSide) {
            addRow(finding, OverlapInfo::Left);
            addRow(finding, OverlapInfo::Right);
        } else {
            addRow(finding, finding.sides);
        }
    }
    return rows;
}

}

// Without a tab, returns the headings of all tabs.
std::vector<ReportHeading> BuildReport(const std::vector<OverlapInfo>& findings, std::optional<int32_t> tab)
{
    std::vector<ReportHeading> report;
    for (auto& [headingId, headingFindings] : GroupByHeading(findings)) {
        DiagHeader* const header = FindDiagHeader(headingId);   // null for findings that belong to no heading
        const bool isIncluded = header && (!tab || IsHeadingOnTab(headingId, *tab));
        if (isIncluded)
            report.push_back({header, MakeRows(std::move(headingFindings))});
    }
    return report;
}

// If several tabs are marked as default, the last one counts.
int32_t FindDefaultTab()
{
    int32_t defaultTabId = 0;
    for (const auto& [key, tab] : Diagnostics().tabs)
        if (tab.isDefault)
            defaultTabId = tab.id;
    return defaultTabId;
}

std::vector<OverlapInfo> ReportableFindings(std::vector<OverlapInfo> findings)
{
    constexpr uint8_t hiddenKind = 1;   // as the diagnostic data file marks the entries that a report must not mention
    std::erase_if(findings,
                  [](const OverlapInfo& finding) { return finding.entry && finding.entry->kind == hiddenKind; });

    // The threads of the search have added the findings in random order. Sorting them by id first gives those with
    // equal texts the same order in each report.
    std::ranges::sort(findings, {}, ElementIdOf);
    std::ranges::stable_sort(findings, FindingLess);
    return findings;
}

// The smaller rank comes first in the report. Headings that the user has switched off come last.
static std::pair<bool, int32_t> FindHeadingRank(int32_t headingId)
{
    const bool isSwitchedOff = !IsHeadingEnabled(headingId);
    return {isSwitchedOff, HeadingPriority(headingId)};
}

// Sorts by heading, in the order of the report, and then by text. Findings without an entry come last, in any order. As
// the user can change the order of the headings, a list that was sorted earlier must be sorted again.
bool FindingLess(const OverlapInfo& a, const OverlapInfo& b)
{
    if (!a.entry || !b.entry)
        return a.entry != nullptr;
    if (a.entry->headingId != b.entry->headingId) {
        const auto rankOfA = FindHeadingRank(a.entry->headingId), rankOfB = FindHeadingRank(b.entry->headingId);
        if (rankOfA != rankOfB)
            return rankOfA < rankOfB;
    }
    return a.entry->text.ToLower() < b.entry->text.ToLower();
}

// Adds the sides of the other finding. The structure with the lower id remains, so that the result doesn't depend on
// the order in which findings are merged.
static void MergeFinding(OverlapInfo& finding, const OverlapInfo& other)
{
    const int32_t allSides = finding.sides | other.sides;
    if (ElementIdOf(other) < ElementIdOf(finding))
        finding = other;
    finding.sides = allSides;
}

// Merges the findings with the same text into one. All findings without an entry count as having the same text.
void RemoveDuplicateFindings(std::vector<OverlapInfo>& findings)
{
    std::vector<OverlapInfo> merged;
    std::map<std::optional<String>, size_t> indexByText;   // in `merged`; nullopt for findings without an entry
    for (const OverlapInfo& finding : findings) {
        const auto text = finding.entry ? std::optional(EntryTextOf(finding)) : std::nullopt;
        const auto [textAndIndex, isNewText] = indexByText.emplace(text, merged.size());
        if (isNewText)
            merged.push_back(finding);
        else
            MergeFinding(merged[textAndIndex->second], finding);
    }
    findings = std::move(merged);
}

// Finds the first letter even after a bracket.
static void CapitaliseFirstLetter(String& text)
{
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const auto firstLetter = std::ranges::find_if(text, isLetter);
    if (firstLetter != text.end())
        *firstLetter = String(*firstLetter).ToUpper().front();
}

// Returns the text of the finding's row, which names the patient's side if the entry has a placeholder for it. Returns
// an empty text if the finding has no structure: it then gets no row.
String FormatEntryText(const OverlapInfo& finding)
{
    if (!finding.element)
        return {};
    if (!finding.entry)
        return finding.element->GetName();

    String text = EntryTextOf(finding);
    if (finding.sides == OverlapInfo::Left)
        text = text.ReplaceAll(SidePlaceholder, "left");
    else if (finding.sides == OverlapInfo::Right)
        text = text.ReplaceAll(SidePlaceholder, "right");
    CapitaliseFirstLetter(text);
    return text;
}

// --- The order of headings

// Returns the headings of all tabs, in the order of the report.
std::vector<int32_t> HeadingsOf(const std::vector<OverlapInfo>& findings)
{
    std::vector<int32_t> headingIds;
    for (const auto& [headingId, headingFindings] : GroupByHeading(findings))
        if (FindDiagHeader(headingId))
            headingIds.push_back(headingId);
    return headingIds;
}

// Returns a priority that no heading has yet: greater than that of the other heading if `direction` is 1, and smaller
// if it is -1. If there is none, returns the greatest or smallest number, which another heading may have, too.
static int32_t FindFreePriority(int32_t otherHeading, int direction)
{
    constexpr int firstStep = 11;   // arbitrary: the search goes on from there until a priority is free
    int64_t priority = int64_t(HeadingPriority(otherHeading)) + firstStep * direction;
    while (std::in_range<int32_t>(priority) && IsPriorityUsed(int32_t(priority)))
        priority += direction;

    constexpr int64_t lowest = std::numeric_limits<int32_t>::min(), highest = std::numeric_limits<int32_t>::max();
    return int32_t(std::clamp(priority, lowest, highest));
}

static void SwapHeadingPriorities(int32_t heading, int32_t otherHeading)
{
    const int32_t formerPriority = HeadingPriority(heading);
    SetHeadingPriority(heading, HeadingPriority(otherHeading));
    SetHeadingPriority(otherHeading, formerPriority);
}

// Changes the priorities, which all reports share: the smallest comes first. `headings` are those of the current
// report, in its order. Does nothing if the heading is not among them, or already at that end.
void ChangeHeadingPriority(const std::vector<int32_t>& headings, int32_t heading, HeadingMove move)
{
    const auto position = std::ranges::find(headings, heading);
    if (position == headings.end())
        return;
    const bool movesUp = move == HeadingMove::ToTop || move == HeadingMove::Up;
    const int32_t outermost = movesUp ? headings.front() : headings.back();
    if (heading == outermost)
        return;

    const int direction = movesUp ? -1 : 1;
    const bool movesToEnd = move == HeadingMove::ToTop || move == HeadingMove::ToBottom;
    if (movesToEnd)
        SetHeadingPriority(heading, FindFreePriority(outermost, direction));
    else
        SwapHeadingPriorities(heading, position[direction]);
}

}
