#pragma once

#include "knowledge/DiagnosticInformation.h"
#include "structures/Element.h"

#include <optional>
#include <vector>

namespace osmara {

// What a report says, without any controls. All of this reads the order of the headings: main thread.

struct ReportRow {
    std::shared_ptr<Element> element;
    String text;   // with "left" or "right" where the entry asks for a side
};
struct ReportHeading {
    DiagHeader* header;   // never null; also one that is switched off
    std::vector<ReportRow> rows;
};

// The headings of that tab, or all without one, in their order. The same findings give the same report in any order.
std::vector<ReportHeading> BuildReport(const std::vector<OverlapInfo>& findings, std::optional<int32_t> tab);
int32_t FindDefaultTab();   // 0 when none is marked

// The steps of it
std::vector<OverlapInfo> ReportableFindings(std::vector<OverlapInfo> findings);   // without entries of kind 1, sorted
bool FindingLess(const OverlapInfo& a, const OverlapInfo& b);
// Findings that would read alike become one, at the place of the first, with the sides of all and the smallest element
// id.
void RemoveDuplicateFindings(std::vector<OverlapInfo>& findings);
String FormatEntryText(const OverlapInfo& finding);

// Changes the priorities so that the heading moves among the given ones, which are in the order of the report.
enum class HeadingMove { ToTop, Up, Down, ToBottom };
void MoveHeading(const std::vector<int32_t>& headings, int32_t heading, HeadingMove move);
std::vector<int32_t> HeadingsOf(const std::vector<OverlapInfo>& findings);   // those that exist, of all tabs

}
