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

// Reads the ids of the items at the top of the body areas' trees, and the hierarchy with all these trees. Returns false
// if one of them is missing, after telling the user.
bool HierarchyControl::ReadFiles()
{
    const String listPath = BaseDirectory + "\\Viewer\\Data\\Hierarchies.dat";
    if (!FileExists(listPath))
        return ShowLoadingError("Unable to load the file containing the hierarchy list.");
    constexpr int32_t unused = 0;   // body areas are numbered from 1
    areaItemIds = {unused};
    for (const String& field : BytesToString(ReadFileBytes(listPath)).Split(','))
        areaItemIds.push_back(field.ToInt());

    if (!FileExists(GetHierarchiesPath()))
        return ShowLoadingError("Unable to load the file containing the hierarchy.");
    LoadHierarchies();
    if (!HierarchyRoot())
        return ShowLoadingError("Unable to load the hierarchies.");
    return true;
}

// With the number 0, this only checks that the files can be read.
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
    constexpr int noTumour = 0, noSide = -1;
    const auto document = Document.Get();
    if (!document || document->TumorModeDataOrientation == noSide || document->GlobalRiskUID == noTumour)
        return;

    const int side = document->TumorModeDataOrientation, siteId = document->TumorModeTargetUID;
    ShowTumourSite(document->GlobalRiskUID, side);
    const bool hasSite = siteId >= 0;
    if (hasSite) {
        ShowTumourTarget(siteId, side);
        if (const auto scene = DataSynkInstance.Get())
            scene->FocusElement(siteId);
    }
    currentTop->ExpandTo(HierarchyItem::ShownElements);
}

// Hides the tumour's structures. Also resets the choice in the document, so that LoadHierarchy doesn't show this tumour
// again.
void HierarchyControl::ClearTumour()
{
    constexpr int noTumour = 0, noSite = -1, noSide = -1;
    const auto document = Document.Get();
    if (!document || document->GlobalRiskUID == noTumour)
        return;
    HideTumour(document->GlobalRiskUID, document->TumorModeTargetUID);
    document->GlobalRiskUID = noTumour;
    document->TumorModeTargetUID = noSite;
    document->TumorModeDataOrientation = noSide;
    if (currentTop) {
        CloseBranches();   // ShowTumour has opened them
        Rebuild();
    }
}

void HierarchyControl::ResetItems()
{
    if (!currentTop)
        return;
    constexpr bool setLeft = true, setRight = true, showLeft = false, showRight = false, notify = true;
    currentTop->SetElementState(setLeft, setRight, showLeft, showRight, notify);
    CloseBranches();
    VisibilityChanged();
}

// Only the top item remains open. The rows change at the next Rebuild.
void HierarchyControl::CloseBranches()
{
    constexpr bool expand = false;
    currentTop->SetExpanded(expand);
    currentTop->ExpandToDepth(currentTop->depth);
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

// Makes a new tree of all groups and their structures. Its top item, "Runtime Objects", has no row. The old tree is
// deleted once no row uses it any more.
void HierarchyControl::DoUpdateCustomHierarchy()
{
    constexpr int32_t topId = 1, noParent = 0, noElement = 0;
    constexpr uint32_t firstPosition = 0;
    const auto items = std::make_shared<std::deque<HierarchyItem>>();   // a deque, because it never moves its items
    HierarchyItem& top = items->emplace_back(topId, noParent, noElement, firstPosition, "Runtime Objects");
    top.depth = 1;
    top.expanded = true;

    int32_t nextId = 100;   // the ids only have to differ within this tree
    const auto addItem = [&](HierarchyItem& parent, int32_t elementId, uint32_t position, const String& itemName,
                             const std::shared_ptr<Element>& element) -> HierarchyItem& {
        HierarchyItem& item = items->emplace_back(nextId, parent.id, elementId, position, itemName);
        ++nextId;
        item.element = element;
        parent.Adopt(&item);
        return item;
    };
    for (const auto& [groupName, group] : ElementManager::GetGroups()) {
        if (group->Count() <= 0)
            continue;
        HierarchyItem& branch = addItem(top, noElement, firstPosition, groupName, group->groupElement);
        branch.expanded = true;

        const auto addStructure = [&](const std::shared_ptr<Element>& structure, uint32_t position) {
            addItem(branch, structure->id, position, structure->GetName(), structure);
        };
        constexpr uint32_t representativePosition = 1;
        if (const auto representative = group->GetRepresentative())   // such as the surface of the body
            addStructure(representative, representativePosition);
        uint32_t position = 0;
        for (const auto& member : group->GetElements()) {
            ++position;
            addStructure(member, position);
        }
    }
    runtimeNode = std::shared_ptr<HierarchyItem>(items, &top);   // points to the top item, but owns all items
}

void HierarchyControl::Update()
{
    if (groupsChanged)
        Rebuild();
    HierarchyItemControl::DeselectAfterPointerLeft(*this);
}

// --- The rows

// Makes all rows again. Items of closed branches have none.
void HierarchyControl::Rebuild()
{
    const bool haveGroupsChanged = groupsChanged.exchange(false);
    if (haveGroupsChanged)
        DoUpdateCustomHierarchy();

    content->RemoveAllChildren();
    if (currentTop) {
        currentTop->expanded = true;
        const std::shared_ptr<void> noOwner;   // the item belongs to the hierarchy, which exists until the program ends
        BuildRows(std::shared_ptr<HierarchyItem>(noOwner, currentTop), currentTop);
        content->AddChild(MakeControl<StretchHorizontalLayout>(MakeControl<TreeRule>(width, currentTop)));
        BuildRows(runtimeNode, runtimeNode.get());
    }
    Relayout();
    RemoveAllChildren();   // not earlier: until the new rows are complete, clicks must find the old ones
    content->AttachTo(shared_from_this());
    StoreOpenBranches();
    rebuilt();
}

// Adds the rows of the item and its open branches. `topItem` is the top of its tree, and has no row itself. Each row
// shares its ownership, so that the tree exists as long as the row.
void HierarchyControl::BuildRows(const std::shared_ptr<HierarchyItem>& topItem, HierarchyItem* item)
{
    if (!item)
        return;
    if (item != topItem.get()) {
        const auto row = MakeControl<HierarchyItemControl>("HierarchyItemControl");
        row->Initialize(std::shared_ptr<HierarchyItem>(topItem, item), topItem->depth);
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

// Writes or reads the ids of the items whose branches are open. Reading changes nothing if the file has no
// "HierarchyItems". Returns false only if the element is null.
bool HierarchyControl::Serialize(bool write, int, tinyxml2::XMLElement* element)
{
    if (!element)
        return false;
    if (write) {
        tinyxml2::XMLElement* items = element->InsertNewChildElement("HierarchyItems");
        for (const int32_t id : openBranches.Get())
            items->InsertNewChildElement("Item")->SetAttribute("HUID", id);
        return true;
    }

    const tinyxml2::XMLElement* items = element->FirstChildElement("HierarchyItems");
    if (!items)
        return true;
    std::set<int32_t> openItemIds;
    for (const auto* item = items->FirstChildElement("Item"); item; item = item->NextSiblingElement())
        openItemIds.insert(item->IntAttribute("HUID"));
    if (currentTop)
        currentTop->ApplyExpanded(openItemIds);
    Rebuild();
    return true;
}

}
