#include "gui/layouts/WrappingColumns.h"

#include <algorithm>

namespace osmara {

// Fills one column after another, from top to bottom. A new one begins as soon as the next child would be cut off at
// the bottom, but each has at least one child. All positions in here are relative to the layout.
void WrappingColumns::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    Control::SetBounds(newTop, newLeft, newWidth, newHeight);
    int childLeft = 0, childTop = 0, contentRight = 0, contentBottom = 0;
    for (const auto& child : GetChildren()) {
        const bool hasChildAbove = childTop > 0;
        if (hasChildAbove && childTop + child->GetHeight() > newHeight) {
            childLeft = contentRight + spacing;
            childTop = 0;
        }
        child->SetBounds(newTop + childTop, newLeft + childLeft, newWidth - childLeft, newHeight - childTop);
        contentRight = std::max(contentRight, childLeft + child->width);
        contentBottom = std::max(contentBottom, childTop + child->height);
        childTop += child->height + spacing;
    }
    width = contentRight;
    height = contentBottom;
}

}
