#pragma once

#include "gui/Control.h"

namespace osmara {

// An invisible control that places its children, in its parent's coordinates, whenever it gets its bounds. A form is
// built as a tree of layouts around the widgets; attaching the outermost one makes the widgets the form's children.
class AutoLayout : public Control {
public:
    explicit AutoLayout(String name);

    void AddContent(std::shared_ptr<Control> child);

    void AttachTo(const std::shared_ptr<Control>& parent) override;
    void Draw() override;
    void Hide() override;   // this and the next three act on all children, not on the layout
    void Show(bool raise) override;
    void Disable() override;
    void Enable() override;
    int GetWidth() const override;
    int GetHeight() const override;

    virtual int MaxChildWidth() const;
    virtual int MaxChildHeight() const;
    virtual int SumChildWidths() const;
    virtual int SumChildHeights() const;
};

}
