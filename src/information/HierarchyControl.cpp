#include "information/HierarchyControl.h"

#include "document/GLDocument.h"
#include "foundation/Paths.h"
#include "foundation/Settings.h"
#include "gl/text/TextMetrics.h"
#include "gui/BindWeak.h"
#include "gui/Drawing.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/widgets/HR.h"
#include "information/HierarchyItemControl.h"
#include "knowledge/Hierarchies.h"
#include "knowledge/HierarchyItem.h"
#include "knowledge/TumorStages.h"
#include "structures/ElementManager.h"
#include "template/DataSynk.h"
#include "views/StructureMenu.h"

#include <tinyxml2.h>

#include <deque>

namespace osmara {

namespace {

// The horizontal line below the tree. A right click on it opens the menu of the whole tree, whose top item has no row.
class TreeRule : public HR {
public:
    TreeRule(int width, const HierarchyItem* top)
        : HR("HR", 0, 0, width, GuiMetrics().GetLineHeight() / 2), treeTop(top)
    {
        SetTooltip("Right click for all structures above this line.");
    }

    // The menu applies to all structures of the tree.
    void OnRightClick(MouseEventArgs& event) override
    {
        if (event.handled)
            return;
        event.handled = true;
        constexpr bool raise = true;
        BuildHierarchyItemMenu(treeTop)->Show(raise);
    }

private:
    const HierarchyItem* const treeTop;
};

}

HierarchyControl::HierarchyControl(String name, int width, int height) : Panel(std::move(name), 0, 0, width, height)
{
    margin = 0;
    drawBorder = false;
    content = MakeControl<VerticalLayout>();
}

void HierarchyControl::Connect()
{
    Listen(GroupChanged, [this](ElementGroup*) { UpdateCustomHierarchy(); });
}

// --- A body area's tree

// Always returns false, so that a function which has failed can return it.
static bool ShowLoadingError(const char* message)
{
    ShowMessageBox("Hierarchy Loading...", message);
    return false;
}

// The file contains the id of each body area's top item, separated by commas. Body areas are numbered from 1, so the
// result begins with an unused entry.
static std::vector<int32_t> ReadTopItemIds(const String& path)
{
    constexpr int32_t unused = 0;
    std::vector<int32_t> ids = {unused};
    for (const String& field : BytesToString(ReadFileBytes(path)).Split(','))
        ids.push_back(field.ToInt());
    return ids;
}

// Reads the hierarchy, which contains the trees of all body areas, and the list of their top items. Returns false,
// after telling the user, if one of the files is missing or can't be read.
bool HierarchyControl::ReadFiles()
{
    const String listPath = BaseDirectory + "\\Viewer\\Data\\Hierarchies.dat";
    if (!FileExists(listPath))
        return ShowLoadingError("Unable to load the file containing the hierarchy list.");
    areaItemIds = ReadTopItemIds(listPath);

    if (!FileExists(GetHierarchiesPath()))
        return ShowLoadingError("Unable to load the file containing the hierarchy.");
    LoadHierarchies();
    if (!HierarchyRoot())
        return ShowLoadingError("Unable to load the hierarchies.");
    return true;
}

// Called when a body area opens, with its number. At the start of the program, this is called with 0: it then shows no
// tree, but tells the user at once if a file is missing.
void HierarchyControl::LoadHierarchy(int bodyArea)
{
    if (Settings::NoInfoForm || !ReadFiles())
        return;
    constexpr int noBodyArea = 0;
    if (bodyArea != noBodyArea)
        ShowBodyArea(bodyArea);
}

// Shows the tree of the body area. All its structures are hidden, except those that matter for the tumour that the user
// has chosen.
void HierarchyControl::ShowBodyArea(int bodyArea)
{
    const bool isInList = bodyArea > 0 && size_t(bodyArea) < areaItemIds.size();
    if (!isInList) {
        ShowLoadingError("Unable to load the list of body areas hierarchies.");
        return;
    }
    SetTopItem(HierarchyRoot()->FindById(areaItemIds[bodyArea]));
    if (currentTop) {
        ResetItems();   // hides all structures, before ShowTumour shows some of them
        ShowTumour();
    }
    Rebuild();   // only now do the rows change
}

// Shows the structure in which the tumour is, and moves the views to it.
static void ShowStructureWithTumour(int structureId, int side)
{
    ShowTumourTarget(structureId, side);
    if (const auto scene = DataSynkInstance.Get())
        scene->FocusElement(structureId);
}

// Shows the structures that matter for the tumour which the user has chosen together with the body area. Opens the
// branches above the last structure that is then shown. Does nothing if no tumour was chosen. `currentTop` must not be
// null.
void HierarchyControl::ShowTumour()
{
    const auto document = Document.Get();
    if (!document)
        return;
    const int tumour = document->GlobalRiskUID, side = document->TumorModeDataOrientation;
    if (tumour == GLDocument::NoTumour || side == GLDocument::NoSide)
        return;

    ShowTumourSite(tumour, side);   // all structures that matter
    const int structureWithTumour = document->TumorModeTargetUID;
    const bool hasTumourSite = structureWithTumour >= 0;
    if (hasTumourSite)
        ShowStructureWithTumour(structureWithTumour, side);
    currentTop->ExpandTo(HierarchyItem::ShownElements);
}

// Called when another patient is opened. Hides the tumour's structures, closes all branches, and resets the user's
// choice of a tumour, so that it doesn't appear again with the next body area.
void HierarchyControl::ClearTumour()
{
    const auto document = Document.Get();
    if (!document || document->GlobalRiskUID == GLDocument::NoTumour)
        return;
    HideTumour(document->GlobalRiskUID, document->TumorModeTargetUID);
    document->GlobalRiskUID = GLDocument::NoTumour;
    document->TumorModeTargetUID = GLDocument::NoTumourSite;
    document->TumorModeDataOrientation = GLDocument::NoSide;
    if (currentTop) {
        CloseBranches();
        Rebuild();
    }
}

// Hides all structures of the open body area on both halves of the screen, and closes all branches. The rows change
// at the next Rebuild.
void HierarchyControl::ResetItems()
{
    if (!currentTop)
        return;
    constexpr bool setLeft = true, setRight = true, showLeft = false, showRight = false, notifyTwice = true;
    currentTop->SetElementState(setLeft, setRight, showLeft, showRight, notifyTwice);   // notifies for each structure
    CloseBranches();
    VisibilityChanged();   // once more, for all of them
}

// Closes all branches but the top item, which has no row that could open it again. The rows change at the next Rebuild.
// `currentTop` must not be null.
void HierarchyControl::CloseBranches()
{
    constexpr bool expand = false;
    currentTop->SetExpanded(expand);                // also closes the top item itself
    currentTop->ExpandToDepth(currentTop->depth);   // opens the top item again, but nothing below it
    StoreOpenBranches();
}

void HierarchyControl::Reveal(int32_t elementId)
{
    if (!currentTop)
        return;
    currentTop->ExpandTo(elementId);
    Rebuild();
}

// --- Groups that were made since the program started, such as the contours of a plan

// The groups and their structures as a tree, which owns its items. These are linked by pointers, so they are in a
// deque, which never moves them.
class GroupTree {
public:
    // Makes the top item. It has no row, so its name is not visible.
    GroupTree()
    {
        constexpr int32_t topId = 1, noParent = 0, noElement = 0;
        HierarchyItem& top = items.emplace_back(topId, noParent, noElement, unusedOrder, "Runtime Objects");
        top.depth = 1;   // the rows are indented relative to this depth
        top.expanded = true;
    }
    HierarchyItem& Top() { return items.front(); }

    // Adds an item as the last child of the parent. `element` may be null.
    HierarchyItem& AddItem(HierarchyItem& parent, int32_t elementId, const String& name,
                           const std::shared_ptr<Element>& element)
    {
        HierarchyItem& item = items.emplace_back(nextId, parent.id, elementId, unusedOrder, name);
        ++nextId;
        item.element = element;
        parent.Adopt(&item);
        return item;
    }

private:
    // SortChildren, which uses this number, is not called here: children stay in the order in which they were added.
    static constexpr uint32_t unusedOrder = 0;
    std::deque<HierarchyItem> items;
    int32_t nextId = 100;   // any number but the top item's: the ids only have to differ within this tree
};

// Adds an open branch with the structures of the group. The first one is the group's representative, such as the
// surface of the body, which is not a member. Not every group has one.
static void AddGroup(GroupTree& tree, const String& groupName, ElementGroup& group)
{
    constexpr int32_t noElement = 0;
    HierarchyItem& branch = tree.AddItem(tree.Top(), noElement, groupName, group.groupElement);
    branch.expanded = true;

    const auto addStructure = [&](const std::shared_ptr<Element>& structure) {
        tree.AddItem(branch, structure->id, structure->GetName(), structure);
    };
    if (const auto representative = group.GetRepresentative())
        addStructure(representative);
    for (const auto& member : group.GetElements())
        addStructure(member);
}

// Makes a new tree of all groups and their structures. The old tree is deleted once no row uses it any more.
void HierarchyControl::DoUpdateCustomHierarchy()
{
    const auto tree = std::make_shared<GroupTree>();
    for (const auto& [groupName, group] : ElementManager::GetGroups())
        if (group->Count() > 0)
            AddGroup(*tree, groupName, *group);
    groupTreeTop = std::shared_ptr<HierarchyItem>(tree, &tree->Top());   // points to the top item, and owns the tree
}

void HierarchyControl::Update()
{
    if (groupsChanged)
        Rebuild();
    HierarchyItemControl::DeselectAfterPointerLeft(*this);
}

// --- The rows

// Returns a shared pointer that doesn't delete the item: body areas' trees exist until the program ends.
static std::shared_ptr<HierarchyItem> ShareWithoutOwning(HierarchyItem* item)
{
    const std::shared_ptr<void> noOwner;
    return std::shared_ptr<HierarchyItem>(noOwner, item);
}

// Fills the layout with the rows of the body area's tree, a line, and the rows of the groups.
void HierarchyControl::FillLayout()
{
    currentTop->expanded = true;   // it has no row in which the user could open it
    const std::shared_ptr<HierarchyItem> areaTreeTop = ShareWithoutOwning(currentTop);
    BuildRows(areaTreeTop, areaTreeTop.get());
    content->AddChild(MakeControl<StretchHorizontalLayout>(MakeControl<TreeRule>(width, currentTop)));
    BuildRows(groupTreeTop, groupTreeTop.get());
}

// Main thread. Makes all rows again, so that they show the current trees. First updates the tree of the groups, if any
// group has changed.
void HierarchyControl::Rebuild()
{
    const bool haveGroupsChanged = groupsChanged.exchange(false);
    if (haveGroupsChanged)
        DoUpdateCustomHierarchy();
    ReplaceRows();
    StoreOpenBranches();
    rebuilt();
}

// The user may click in the meantime, on another thread. So the old rows remain children of this panel until the new
// ones are complete in its layout, `content`.
void HierarchyControl::ReplaceRows()
{
    content->RemoveAllChildren();
    if (currentTop)
        FillLayout();
    Relayout();

    RemoveAllChildren();                     // the old rows
    content->AttachTo(shared_from_this());   // adds the new rows to the panel
}

// `topItem` owns the whole tree. The row shares this ownership, so that the tree exists as long as its rows.
void HierarchyControl::AddRow(const std::shared_ptr<HierarchyItem>& topItem, HierarchyItem* item)
{
    const auto row = MakeControl<HierarchyItemControl>("HierarchyItemControl");
    const auto itemWithTree = std::shared_ptr<HierarchyItem>(topItem, item);   // points to the item, owns the tree
    row->Initialize(itemWithTree, topItem->depth);
    row->expandCallback = BindWeak(this, &HierarchyControl::Rebuild);
    content->AddChild(MakeControl<FixedHeightLayout>(row));
}

// Adds the row of `item` and, if it is open, the rows below it. `topItem` is the top of its tree, and has no row. To
// add all rows of the tree, pass the top item as `item`, too.
void HierarchyControl::BuildRows(const std::shared_ptr<HierarchyItem>& topItem, HierarchyItem* item)
{
    if (!item)
        return;
    if (item != topItem.get())
        AddRow(topItem, item);
    if (item->expanded)
        for (HierarchyItem* child : item->children)
            BuildRows(topItem, child);

    const bool isTopOrMainBranch = item->depth <= topItem->depth + 1;   // a main branch is a child of the top item
    if (isTopOrMainBranch)
        content->AddChild(DefaultSpacer());   // a gap below each main branch, and another one below the tree
}

// --- Open branches in a file

// Keeps a copy for Serialize, which another thread may call while the main thread changes the tree.
void HierarchyControl::StoreOpenBranches()
{
    std::set<int32_t> openItemIds;
    if (currentTop)
        currentTop->CollectExpanded(openItemIds);
    openBranches.Set(openItemIds);
}

static void WriteItemIds(tinyxml2::XMLElement& element, const std::set<int32_t>& ids)
{
    tinyxml2::XMLElement* items = element.InsertNewChildElement("HierarchyItems");
    for (const int32_t id : ids)
        items->InsertNewChildElement("Item")->SetAttribute("HUID", id);
}

static std::set<int32_t> ReadItemIds(const tinyxml2::XMLElement& items)
{
    std::set<int32_t> ids;
    for (const auto* item = items.FirstChildElement("Item"); item; item = item->NextSiblingElement())
        ids.insert(item->IntAttribute("HUID"));
    return ids;
}

// Main thread. Opens the branches that the file lists, and closes all others. Does nothing if the file has no such
// list.
void HierarchyControl::ReadOpenBranches(const tinyxml2::XMLElement& element)
{
    const tinyxml2::XMLElement* const items = element.FirstChildElement("HierarchyItems");
    if (!items)
        return;
    if (currentTop)
        currentTop->ApplyExpanded(ReadItemIds(*items));
    Rebuild();
}

// Writes the list of open branches to the element or, if `write` is false, opens the branches that are listed there.
// DataSynk::Serialize does the same for the shown structures, in the same file. Any thread may write, but only the main
// thread may read. Returns false only if the element is null: a file without such a list is valid.
bool HierarchyControl::Serialize(bool write, int /*mode*/, tinyxml2::XMLElement* element)
{
    if (!element)
        return false;
    if (write)
        WriteItemIds(*element, openBranches.Get());
    else
        ReadOpenBranches(*element);
    return true;
}

}
