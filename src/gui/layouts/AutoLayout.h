#pragma once

#include "gui/Control.h"

namespace osmara {

// Places its children whenever SetBounds is called. A form is built as a tree of layouts around the widgets. AttachTo
// then makes only the widgets children of the form. So a layout places them in the coordinates of the form.
class AutoLayout : public Control {
public:
    explicit AutoLayout(String name);

    void AddContent(std::shared_ptr<Control> child);

    void AttachTo(const std::shared_ptr<Control>& parent) override;
    void Draw() override;

    // These functions act on the children, not on the layout itself.
    void Hide() override;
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
