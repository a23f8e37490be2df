#pragma once

#include "gui/Control.h"

#include <functional>

namespace osmara {

class GLTexture;

struct DropDownItem {
    String text;    // shown
    String value;   // reported
    String tooltip;
    int tag = 0;   // the owner's
};

// A choice from a list that opens below the box. While it is open the box takes every click.
class DropDownBox : public Control {
public:
    DropDownBox(String name, int top, int left, int width);

    // The value after each choice of the user, empty for none; also from the selecting operations below when they are
    // told to notify and the value is not the one that they told last.
    boost::signals2::signal<void(std::shared_ptr<DropDownBox>, String value)> changed;

    // From any thread
    virtual void Clear();
    virtual void AddItem(const DropDownItem& item);   // entries without a text are left out
    virtual void AddItem(String itemText);
    virtual void AddUniqueItem(const DropDownItem& item);
    virtual int GetItemCount() const;
    virtual String GetSelectedText() const;
    virtual String GetSelectedValue() const;
    virtual void SelectFirst(bool notify);
    virtual void SelectByText(String itemText, bool notify);   // selects nothing when there is no such entry
    virtual void SelectByValue(String value, bool notify);
    virtual void TrySelectByValue(String value, bool notify);   // leaves the selection as it was
    virtual void SortByText();                                  // the selection keeps its number, not its entry
    virtual void SortByValue();
    virtual void FitWidthToItems();

    String GetTooltip() const override;   // of the entry under the pointer
    bool HitTest(const MouseEventArgs& event) const override;
    bool IsPopupOpen() const override { return open; }
    void SetBounds(int top, int left, int width, int height) override;
    int GetHeight() const override;   // with the open list
    void Draw() override;
    void OnMouseMove(MouseEventArgs& event) override;
    void OnLeftClick(MouseEventArgs& event) override;

private:
    using Field = String DropDownItem::*;
    int Find(Field field, const String& wanted) const;
    void Sort(Field field);
    void Notify();
    const DropDownItem* ItemAt(int index) const;    // null for none; textLock is held
    int RowAt(const MouseEventArgs& event) const;   // -1 for none
    bool TakesEvent(const MouseEventArgs& event) const;
    void DrawList();

    // Guarded by textLock, as is everything that tells of the entries.
    std::vector<DropDownItem> items;
    int selected = -1, hovered = -1;
    String notifiedValue;
    Relaxed<bool> open{false};

    GLTexture* const background;
    GLTexture* const arrow;
};

}
