#pragma once

#include "gui/widgets/WrappingLabel.h"
#include "views/StructureRow.h"

namespace osmara {

// A line of text that stands for a structure. Made empty: give it an id and, with SetText, its text.
class ElementLink : public StructureRow<WrappingLabel> {
public:
    ElementLink(String name, int top, int left, int width);

    void SetElementId(int32_t id);   // before the link is shown; an id without a structure still has its page

    bool HitTest(const MouseEventArgs& event) const override;
    void Draw() override;
    void OnMouseEnter() override;
    void OnLeftClick(MouseEventArgs& event) override;

private:
    int32_t elementId = 0;
};

}
