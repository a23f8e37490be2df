#pragma once

#include "foundation/Guarded.h"
#include "gui/layouts/Panel.h"

#include <atomic>
#include <set>

namespace tinyxml2 {
class XMLElement;
}

namespace osmara {

class HierarchyItem;

// The rows of the information panel: the open body area's tree, a rule, and the groups that the scene has made.
// All of it belongs to the main thread, unless it says otherwise.
class HierarchyControl : public Panel {
public:
    HierarchyControl(String name, int width, int height);
    void Connect() override;

    // Shows a body area's tree, closed and hidden but for what matters to the chosen tumour. With 0 it only reads the
    // files. Tells the user what goes wrong.
    void LoadHierarchy(int bodyArea);
    void SetTopItem(HierarchyItem* item) { currentTop = item; }   // which outlives the list and its rows
    void ResetItems();                                            // hides and closes all
    void ForgetTumour();                                          // with the structures that it has shown
    void Reveal(int32_t elementId);                               // opens the branches above it
    void Rebuild();
    boost::signals2::signal<void()> rebuilt;   // the list has another size now

    void UpdateCustomHierarchy() { groupsChanged = true; }   // any thread
    void Update() override;   // one rebuild for all changes of groups; the rows need nothing, and may be thousands

    // The open branches, as "HierarchyItems" below the element. Any thread may write them.
    virtual bool Serialize(bool write, int mode, tinyxml2::XMLElement* element);

private:
    bool ReadFiles();
    void ShowTumour();
    void CloseBranches();
    void DoUpdateCustomHierarchy();
    void BuildRows(const std::shared_ptr<HierarchyItem>& top, HierarchyItem* item);
    void NoteOpenBranches();

    std::vector<int32_t> areaItemIds;   // by the body area's number, from 1
    HierarchyItem* currentTop = nullptr;
    std::shared_ptr<HierarchyItem> runtimeNode;   // owns its subtree, together with the rows
    std::atomic<bool> groupsChanged = true;
    Guarded<std::set<int32_t>> openBranches;
};

}
