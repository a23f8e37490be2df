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
#include <unordered_set>

namespace osmara {

// Items by the id of the item that they hang below.
using HierarchyTable = std::multimap<int32_t, HierarchyItem>;

static Mutex loading;   // one load at a time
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
    return {key, HierarchyItem(id, parentId, elementId, order, reader.Text())};
}

// An item can hang below several others of one id; its own children are linked once.
static void LinkHierarchy(HierarchyTable& table, HierarchyItem& item, std::unordered_set<const HierarchyItem*>& linked)
{
    if (!linked.insert(&item).second)
        return;
    const auto [first, last] = table.equal_range(item.id);
    for (auto entry = first; entry != last; ++entry)
        if (!item.Adopt(&entry->second))
            Log("Hierarchy item " + String(entry->second.id) + " can't hang below item " + String(item.id));
    for (size_t i = 0; i < item.children.size(); ++i)
        LinkHierarchy(table, *item.children[i], linked);
}

void LoadHierarchies()
{
    MutexLock guard(loading);
    if (root)
        return;
    auto table = std::make_unique<HierarchyTable>();
    if (!ReadKnowledgeFile(GetHierarchiesPath(), dataFileTexts.hierarchies,
                           [&](KnowledgeReader& reader) { reader.ReadTable(*table, [&] { return ReadItem(reader); }); }) ||
        table->empty())
        return;

    // Only now that the file is known to be sound: the registry makes what it does not know.
    for (auto& [key, item] : *table)
        item.element = ElementManager::GetElement(item.elementId ? item.elementId : item.id, true);

    HierarchyItem& top = table->begin()->second;
    std::unordered_set<const HierarchyItem*> linked;
    LinkHierarchy(*table, top, linked);
    top.SortChildren();
    table.release();
    root = &top;
}

}
