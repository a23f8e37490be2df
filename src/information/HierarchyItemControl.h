#pragma once

#include "gui/layouts/Panel.h"

#include <functional>

namespace osmara {

class HierarchyItem;

// One row of the information panel: a box for each half of the screen, guide lines, an arrow and the name.
//
// The mouse thread reads of the item and its subtree only what never changes; opening and closing is the main thread's.
class HierarchyItemControl : public Panel {
public:
    explicit HierarchyItemControl(String name);

    // Once, on the main thread. The pointer keeps the item's whole tree alive; the depth is that of the list's top
    // item.
    void Initialize(std::shared_ptr<HierarchyItem> newItem, int baseDepth);
    std::function<void()> expandCallback;   // main thread, after the item has opened or closed

    virtual void ToggleExpanded();   // any thread

    // Main thread. The pointer marks a row's structures, and no longer once it has left the list.
    static void FollowPointer(const Control& list);

    String GetText() const override { return rowText; }

    void OnMouseMove(MouseEventArgs& event) override;
    void OnLeftClick(MouseEventArgs& event) override;
    void OnRightClick(MouseEventArgs& event) override;

private:
    class SideBox;
    class ChildArrow;
    class ChildVerticalBar;
    class ChildLabel;

    void OnCheckChanged(bool isLeft, bool shown);
    bool MarksAlone() const;

    std::shared_ptr<HierarchyItem> item;
    String rowText;
};

}
