#include "gui/layouts/WrappingColumns.h"

#include <algorithm>

namespace osmara {

void WrappingColumns::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    Control::SetBounds(newTop, newLeft, newWidth, newHeight);
    int x = 0, y = 0, right = 0, bottom = 0;
    for (const auto& child : GetChildren()) {
        if (y > 0 && y + child->GetHeight() > newHeight) {
            x = right + spacing;
            y = 0;
        }
        child->SetBounds(newTop + y, newLeft + x, newWidth - x, newHeight - y);
        right = std::max(right, x + child->width);
        bottom = std::max(bottom, y + child->height);
        y += child->height + spacing;
    }
    width = right;
    height = bottom;
}

}
