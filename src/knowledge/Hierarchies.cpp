#include "knowledge/Hierarchies.h"

#include "foundation/KnowledgeFile.h"
#include "foundation/Log.h"
#include "foundation/Mutex.h"
#include "foundation/Paths.h"
#include "knowledge/HierarchyItem.h"
#include "template/ElementManager.h"

#include <atomic>
#include <map>
#include <memory>

namespace osmara {

struct Record : HierarchyItem {
    using HierarchyItem::HierarchyItem;
    bool linked = false;   // its own children are attached
};

// Items by the id of the item that they hang below.
using HierarchyTable = std::multimap<int32_t, Record>;

static Mutex loading;                                // one load at a time
static std::atomic<HierarchyItem*> root = nullptr;   // never deleted: others keep pointers into the tree

HierarchyItem* HierarchyRoot()
{
    return root;
}

String GetHierarchiesPath()
{
    return GetBaseDirectory() + "\\Viewer\\Data\\Hierarchies.tss";
}

static HierarchyTable::value_type ReadItem(KnowledgeReader& reader)
{
    const int32_t key = reader.Number();
    const int32_t id = reader.Number();
    const int32_t parentId = reader.Number();
    const int32_t elementId = reader.Number();
    const uint32_t order = reader.Number();
    return {key, Record(id, parentId, elementId, order, reader.Text())};
}

// An item can hang below several others of one id; its own children are linked once.
static void LinkHierarchy(HierarchyTable& table, Record& item)
{
    if (item.linked)
        return;
    item.linked = true;
    for (auto entry = table.lower_bound(item.id); entry != table.end() && entry->first == item.id; ++entry)
        if (!item.Adopt(&entry->second))
            Log("Hierarchy item " + String(entry->second.id) + " can't hang below item " + String(item.id));
    for (size_t i = 0; i < item.children.size(); ++i)
        LinkHierarchy(table, static_cast<Record&>(*item.children[i]));
}

void LoadHierarchies()
{
    MutexLock guard(loading);
    if (root)
        return;
    auto table = std::make_unique<HierarchyTable>();
    if (!ReadKnowledgeFile(
            GetHierarchiesPath(), dataFileTexts.hierarchies,
            [&](KnowledgeReader& reader) { reader.ReadTable(*table, [&] { return ReadItem(reader); }); }) ||
        table->empty())
        return;

    // Only now that the file is known to be sound: the registry makes what it does not know.
    for (auto& [key, item] : *table)
        item.element = ElementManager::GetElement(item.elementId ? item.elementId : item.id, true);

    Record& top = table->begin()->second;
    LinkHierarchy(*table, top);
    top.SortChildren();
    table.release();
    root = &top;
}

}
