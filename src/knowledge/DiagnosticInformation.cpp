#include "knowledge/DiagnosticInformation.h"

#include "foundation/KnowledgeFile.h"
#include "foundation/Log.h"
#include "foundation/Mutex.h"
#include "foundation/Paths.h"
#include "structures/ReportLookup.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <memory>

namespace osmara {

static Mutex diagnosticsLoadLock;                                         // one load at a time
static std::atomic<DiagnosticInformation*> loadedDiagnostics = nullptr;   // never deleted: others point into it

DiagnosticInformation& Diagnostics()
{
    static DiagnosticInformation emptyTables;   // until the file was loaded
    DiagnosticInformation* information = loadedDiagnostics;
    return information ? *information : emptyTables;
}

bool HasDiagnosticInformation()
{
    return loadedDiagnostics != nullptr;
}

String GetDiagnosticInformationPath()
{
    return GetBaseDirectory() + "\\Viewer\\Data\\DiagnosticInformation.tss";
}

static std::pair<int32_t, int32_t> ReadIdPair(KnowledgeReader& reader)
{
    const int32_t first = reader.ReadUInt32();
    return {first, reader.ReadUInt32()};
}

// Returns the structure's id and what the report says about it. The values are in the order of the file.
static std::pair<int32_t, DiagEntry> ReadEntry(KnowledgeReader& reader)
{
    const int32_t elementId = reader.ReadUInt32();
    DiagEntry entry;
    entry.unusedId = reader.ReadUInt32();
    entry.headingId = reader.ReadUInt32();
    entry.text = reader.ReadString();
    entry.kind = reader.ReadByte();   // 1: the report leaves the entry out
    return {elementId, std::move(entry)};
}

// Returns a heading of the report and its key, which is the heading's id. The file contains this id twice. The values
// are in the order of the file.
static std::pair<int32_t, DiagHeader> ReadHeader(KnowledgeReader& reader)
{
    const int32_t key = reader.ReadUInt32();
    DiagHeader header;
    header.id = reader.ReadUInt32();
    header.name = reader.ReadString();
    header.priority = reader.ReadUInt32();
    reader.Repeat([&] { header.relatedIds.insert(reader.ReadUInt32()); });
    return {key, std::move(header)};
}

// Returns a tab of the report and its position: each tab is a button, and these are sorted by position. The values are
// in the order of the file.
static std::pair<int32_t, DiagTab> ReadTab(KnowledgeReader& reader)
{
    const int32_t position = reader.ReadUInt32();
    DiagTab tab;
    tab.id = reader.ReadUInt32();
    tab.title = reader.ReadString();
    tab.tooltip = reader.ReadString();
    tab.unused = reader.ReadUInt32();
    tab.isDefault = reader.ReadByte() != 0;
    return {position, std::move(tab)};
}

// The ids of the structures that the report also mentions when a tool touches this one.
static std::vector<int32_t> FindLinkedElements(int32_t elementId)
{
    std::vector<int32_t> ids;
    const auto [first, last] = Diagnostics().linkedElements.equal_range(elementId);
    for (auto link = first; link != last; ++link)
        ids.push_back(link->second);
    return ids;
}

// Tells ReportLookup how to find what the report says about a structure. The library `structures` needs this when a
// tool touches one. It is below this library, and can't call these functions directly.
static void SetReportLookupToLoadedTables()
{
    static const DiagEntry emptyEntry;   // for structures without an entry
    SetReportLookup({.findEntry = FindDiagEntry,
                     .relatedIds = FindLinkedElements,
                     .mentionsSide = MentionsSide,
                     .emptyEntry = &emptyEntry});
}

// Any thread. Does nothing once the file was loaded: other code keeps pointers into the tables.
void LoadDiagnosticInformation()
{
    MutexLock guard(diagnosticsLoadLock);
    const String path = GetDiagnosticInformationPath();
    if (loadedDiagnostics) {
        Log("File already loaded: " + path);
        return;
    }

    auto information = std::make_unique<DiagnosticInformation>();
    const auto readTables = [&](KnowledgeReader& reader) {   // in the order of the file
        // A structure, and one that is reported with it.
        reader.ReadTable(information->linkedElements, [&] { return ReadIdPair(reader); });
        // A tab, and one of its headings.
        reader.ReadTable(information->tabHeadings, [&] { return ReadIdPair(reader); });
        reader.ReadTable(information->entries, [&] { return ReadEntry(reader); });
        reader.ReadTable(information->headers, [&] { return ReadHeader(reader); });
        reader.ReadTable(information->tabs, [&] { return ReadTab(reader); });
    };
    const bool isIntact = ReadKnowledgeFile(path, dataFileSecrets.diagnosticInformation, readTables);
    if (!isIntact)
        return;
    loadedDiagnostics = information.release();   // never deleted
    SetReportLookupToLoadedTables();
}

const DiagEntry* FindDiagEntry(int32_t elementId)
{
    const auto& entries = Diagnostics().entries;
    const auto found = entries.find(elementId);
    return found == entries.end() ? nullptr : &found->second;
}

bool MentionsSide(const DiagEntry& entry)
{
    return entry.text.Find(SidePlaceholder) != String::npos;
}

DiagHeader* FindDiagHeader(int32_t headingId)
{
    auto& headers = Diagnostics().headers;
    const auto found = headers.find(headingId);
    return found == headers.end() ? nullptr : &found->second;
}

int32_t HeadingPriority(int32_t headingId)
{
    const DiagHeader* header = FindDiagHeader(headingId);
    return header ? header->priority : std::numeric_limits<int32_t>::max();
}

bool IsHeadingEnabled(int32_t headingId)
{
    const DiagHeader* header = FindDiagHeader(headingId);
    return header && header->enabled;
}

void SetHeadingPriority(int32_t headingId, int32_t priority)
{
    if (DiagHeader* header = FindDiagHeader(headingId))
        header->priority = priority;
}

bool IsPriorityUsed(int32_t priority)
{
    return std::ranges::any_of(Diagnostics().headers,
                               [&](const auto& entry) { return entry.second.priority == priority; });
}

// Whether a heading comes before another one in the report: the enabled ones first, then by priority, then by name.
bool DiagHeaderLess(int32_t headingA, int32_t headingB)
{
    const DiagHeader* a = FindDiagHeader(headingA);
    const DiagHeader* b = FindDiagHeader(headingB);
    if (!a || !b)
        return a != nullptr;   // unknown headings come last
    if (a->enabled != b->enabled)
        return a->enabled;
    if (a->priority != b->priority)
        return a->priority < b->priority;
    return a->name < b->name;
}

}
