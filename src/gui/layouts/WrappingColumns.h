#pragma once

#include "gui/layouts/AutoLayout.h"

namespace osmara {

// One below the other, as far as the height reaches: what would be cut off begins a new column.
class WrappingColumns : public AutoLayout {
public:
    explicit WrappingColumns(int spacing) : AutoLayout("WrappingColumns"), spacing(spacing) {}
    void SetBounds(int top, int left, int width, int height) override;

private:
    const int spacing;
};

}
