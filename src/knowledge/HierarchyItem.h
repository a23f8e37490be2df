#pragma once

#include "foundation/Color.h"
#include "foundation/String.h"

#include <cstdint>
#include <limits>
#include <memory>
#include <set>
#include <vector>

namespace osmara {

class Element;

// One node of a tree over the anatomical structures: a body area, a region, a structure. The items belong to whoever
// made them; parent and children are only links. All of this runs on the main thread.
class HierarchyItem {
public:
    HierarchyItem(int32_t id, int32_t parentId, int32_t elementId, uint32_t order, String name);
    HierarchyItem(HierarchyItem&&) = default;   // only before it is linked
    HierarchyItem& operator=(HierarchyItem&&) = default;
    virtual ~HierarchyItem() = default;

    // Takes the candidate as a child, or hands it to the child below which its parent is found. False when it belongs
    // nowhere here, hangs somewhere already, or would end up below itself or a thousand levels deep.
    bool Adopt(HierarchyItem* candidate);
    void SortChildren();
    HierarchyItem* FindById(int32_t wantedId);

    // Each acts on the whole subtree. The registry announces a change of visibility once.
    void SetElementState(bool setLeft, bool setRight, bool showLeft, bool showRight, bool notify);
    void SelectElements();
    void SetColor(const Color& color);
    // With those of the branches, which have no mesh: their rows show a state and a colour, too.
    void CollectElements(std::vector<std::shared_ptr<Element>>& elements) const;

    String GetSearchName() const;   // what the web is searched for

    void SetExpanded(bool expand);
    void ExpandToDepth(int32_t maximumDepth);
    // Opens the way to an element and returns whether it is here. With ShownElements it closes everything and opens the
    // way to a structure that is shown, the last one at each level.
    static constexpr int32_t ShownElements = std::numeric_limits<int32_t>::min();
    bool ExpandTo(int32_t key);
    void CollectExpanded(std::set<int32_t>& ids) const;
    void ApplyExpanded(const std::set<int32_t>& ids);

    int32_t id, parentId;
    int32_t elementId;   // 0: the element with this item's own id
    uint32_t order;      // among siblings
    String name;         // shown when the element has none
    bool expanded = false;
    uint16_t depth = 0;
    bool hasChildren = false;
    HierarchyItem* parent = nullptr;
    std::vector<HierarchyItem*> children;
    std::shared_ptr<Element> element;

private:
    bool IsOrLiesBelow(const HierarchyItem* item) const;
    bool ExpandToElement(int32_t wantedElement);
};

}
