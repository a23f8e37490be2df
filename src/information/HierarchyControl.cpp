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

// Called when a body area opens. Shows its tree, and hides all its structures except those that matter for the tumour
// that the user has chosen. With the number 0, this only checks that the files can be read.
void HierarchyControl::LoadHierarchy(int bodyArea)
{
    if (Settings::NoInfoForm || !ReadFiles() || bodyArea == 0)
        return;
    const bool isInList = bodyArea > 0 && size_t(bodyArea) < areaItemIds.size();
    if (!isInList) {
        ShowLoadingError("Unable to load the list of body areas hierarchies.");
        return;
    }
    SetTopItem(HierarchyRoot()->FindById(areaItemIds[bodyArea]));
    if (currentTop) {
        ResetItems();
        ShowTumour();
    }
    Rebuild();
}

// Shows the structures that matter for the tumour which the user has chosen together with the body area, opens their
// branches, and moves the views to the tumour's site. Does nothing if no tumour was chosen.
void HierarchyControl::ShowTumour()
{
    constexpr int noTumour = 0, noSide = -1;   // as GLDocument stores the choice
    const auto document = Document.Get();
    if (!document)
        return;
    const int tumour = document->GlobalRiskUID, side = document->TumorModeDataOrientation;
    if (tumour == noTumour || side == noSide)
        return;

    ShowTumourSite(tumour, side);
    const int siteId = document->TumorModeTargetUID;   // the structure in which the tumour is
    const bool hasSite = siteId >= 0;
    if (hasSite) {
        ShowTumourTarget(siteId, side);
        if (const auto scene = DataSynkInstance.Get())
            scene->FocusElement(siteId);
    }
    currentTop->ExpandTo(HierarchyItem::ShownElements);
}

// Hides the tumour's structures, and closes the branches that ShowTumour has opened. Also forgets which tumour the user
// has chosen, so that LoadHierarchy doesn't show it again.
void HierarchyControl::ClearTumour()
{
    constexpr int noTumour = 0, noSite = -1, noSide = -1;   // as GLDocument stores the choice
    const auto document = Document.Get();
    if (!document || document->GlobalRiskUID == noTumour)
        return;
    HideTumour(document->GlobalRiskUID, document->TumorModeTargetUID);
    document->GlobalRiskUID = noTumour;
    document->TumorModeTargetUID = noSite;
    document->TumorModeDataOrientation = noSide;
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
    constexpr bool setLeft = true, setRight = true, showLeft = false, showRight = false, notify = true;
    currentTop->SetElementState(setLeft, setRight, showLeft, showRight, notify);
    CloseBranches();
    VisibilityChanged();
}

// Closes all branches but the top item, which has no row that could open it again. The rows change at the next Rebuild.
void HierarchyControl::CloseBranches()
{
    constexpr bool expand = false;
    currentTop->SetExpanded(expand);                // with all items below
    currentTop->ExpandToDepth(currentTop->depth);   // only the top item itself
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

// A tree that owns its items, which are linked by pointers. So they are in a deque, which never moves them.
class GroupTree {
public:
    GroupTree()
    {
        constexpr int32_t topId = 1, noParent = 0, noElement = 0;
        constexpr uint32_t firstPosition = 0;
        HierarchyItem& top = items.emplace_back(topId, noParent, noElement, firstPosition, "Runtime Objects");
        top.depth = 1;
        top.expanded = true;
    }
    HierarchyItem& Top() { return items.front(); }

    // `position` is the place among the parent's children. `element` may be null.
    HierarchyItem& AddItem(HierarchyItem& parent, int32_t elementId, uint32_t position, const String& name,
                           const std::shared_ptr<Element>& element)
    {
        HierarchyItem& item = items.emplace_back(nextId, parent.id, elementId, position, name);
        ++nextId;
        item.element = element;
        parent.Adopt(&item);
        return item;
    }

private:
    std::deque<HierarchyItem> items;
    int32_t nextId = 100;   // any number but the top item's: the ids only have to differ within this tree
};

// Adds an open branch with the structures of the group. The first one represents the group, such as the surface of the
// body, if there is such a structure.
static void AddGroup(GroupTree& tree, const String& groupName, ElementGroup& group)
{
    constexpr int32_t noElement = 0;
    constexpr uint32_t firstPosition = 0, representativePosition = 1;
    HierarchyItem& branch = tree.AddItem(tree.Top(), noElement, firstPosition, groupName, group.groupElement);
    branch.expanded = true;

    const auto addStructure = [&](const std::shared_ptr<Element>& structure, uint32_t position) {
        tree.AddItem(branch, structure->id, position, structure->GetName(), structure);
    };
    if (const auto representative = group.GetRepresentative())
        addStructure(representative, representativePosition);
    uint32_t position = 0;
    for (const auto& member : group.GetElements()) {
        ++position;
        addStructure(member, position);
    }
}

// Makes a new tree of all groups and their structures. The old tree is deleted once no row uses it any more.
void HierarchyControl::DoUpdateCustomHierarchy()
{
    const auto tree = std::make_shared<GroupTree>();
    for (const auto& [groupName, group] : ElementManager::GetGroups())
        if (group->Count() > 0)
            AddGroup(*tree, groupName, *group);
    runtimeNode = std::shared_ptr<HierarchyItem>(tree, &tree->Top());   // points to the top item, and owns the tree
}

void HierarchyControl::Update()
{
    if (groupsChanged)
        Rebuild();
    HierarchyItemControl::DeselectAfterPointerLeft(*this);
}

// --- The rows

// Adds the rows of the body area's tree to `content`, a line, and the rows of the groups.
void HierarchyControl::BuildAllRows()
{
    currentTop->expanded = true;
    const std::shared_ptr<void> noOwner;   // the item belongs to the hierarchy, which exists until the program ends
    BuildRows(std::shared_ptr<HierarchyItem>(noOwner, currentTop), currentTop);
    content->AddChild(MakeControl<StretchHorizontalLayout>(MakeControl<TreeRule>(width, currentTop)));
    BuildRows(runtimeNode, runtimeNode.get());
}

// Main thread. Replaces all rows by new ones. The user may click in the meantime, on another thread, so the old rows
// stay in the panel until the new ones are complete.
void HierarchyControl::Rebuild()
{
    const bool haveGroupsChanged = groupsChanged.exchange(false);
    if (haveGroupsChanged)
        DoUpdateCustomHierarchy();

    content->RemoveAllChildren();   // `content` only places the rows: those in the panel stay
    if (currentTop)
        BuildAllRows();
    Relayout();
    RemoveAllChildren();
    content->AttachTo(shared_from_this());
    StoreOpenBranches();
    rebuilt();
}

// Adds the row of the item and, if it is open, those of its children. `topItem` is the top of the tree, and has no row.
// It owns the whole tree, so each row shares this ownership: the tree then exists as long as its rows.
void HierarchyControl::BuildRows(const std::shared_ptr<HierarchyItem>& topItem, HierarchyItem* item)
{
    if (!item)
        return;
    if (item != topItem.get()) {
        const auto row = MakeControl<HierarchyItemControl>("HierarchyItemControl");
        const auto itemWithTree = std::shared_ptr<HierarchyItem>(topItem, item);   // points to the item, owns the tree
        row->Initialize(itemWithTree, topItem->depth);
        row->expandCallback = BindWeak(this, &HierarchyControl::Rebuild);
        content->AddChild(MakeControl<FixedHeightLayout>(row));
    }
    if (item->expanded)
        for (HierarchyItem* child : item->children)
            BuildRows(topItem, child);

    const bool isMainBranch = item->depth <= topItem->depth + 1;
    if (isMainBranch)
        content->AddChild(DefaultSpacer());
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

// Writes or reads which branches are open. Any thread may write, but only the main thread may read, because that
// changes the rows. Reading changes nothing if the file has no "HierarchyItems". Returns false only if the element is
// null.
bool HierarchyControl::Serialize(bool write, int /*mode*/, tinyxml2::XMLElement* element)
{
    if (!element)
        return false;
    if (write) {
        WriteItemIds(*element, openBranches.Get());
        return true;
    }
    if (const tinyxml2::XMLElement* items = element->FirstChildElement("HierarchyItems")) {
        if (currentTop)
            currentTop->ApplyExpanded(ReadItemIds(*items));
        Rebuild();
    }
    return true;
}

}
