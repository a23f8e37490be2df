#include "tools/controls/PanelPlaces.h"

#include "document/Features.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MinimalForm.h"
#include "gui/tasks/FrameRequest.h"

#include <algorithm>

namespace osmara {

// Places "Key" at the left edge of the window, and "Controls" beside it. `infoWidth` is 0 if there is no panel "Info".
static void PlaceKeyAndControls(Control& key, Control& controls, int infoWidth)
{
    constexpr int keyWidth = 640, leastKeyWidth = 420;   // KeyForm is made with the same width
    const int leftAtEdge = GuiWidth() - controls.width, leftBesideInfo = leftAtEdge - infoWidth;
    // If "Info" leaves too little room for "Key", it will end above "Controls", which can then reach the window's edge.
    const int greatestLeft = leftBesideInfo >= leastKeyWidth ? leftBesideInfo : leftAtEdge;
    const int leftBesideKey = std::max<int>(controls.left, keyWidth);
    controls.SetLeft(std::max(std::min(leftBesideKey, greatestLeft), 0));
    key.SetBounds(key.top, 0, std::min<int>(controls.left, keyWidth), key.height);
}

// Places "Info" at the right edge of the window. It reaches from the toolbar to the lower edge of the window or, if
// "Controls" is in its way, to the upper edge of that panel.
static void PlaceInfo(Control& info, const Control& controls)
{
    constexpr int gapBelowToolbar = 10;
    const int left = GuiWidth() - info.width;
    const int bottom = controls.Right() > left ? int(controls.top) : GuiHeight();
    const auto toolbar = FindForm(ToolForm::Search);
    // The current top is no substitute for the toolbar's edge: it may be from a smaller window.
    const int top = toolbar ? toolbar->Bottom() + gapBelowToolbar : int(info.top);
    info.SetBounds(top, left, info.width, bottom - top);
}

void ArrangePanels(Control& controls)
{
    const auto info = FindForm(ToolForm::Info);
    const auto key = std::dynamic_pointer_cast<MinimalForm>(FindForm(ToolForm::Key));
    if (key && !key->IsFloating())
        PlaceKeyAndControls(*key, controls, info ? int(info->width) : 0);
    if (info)
        PlaceInfo(*info, controls);
    RequestFrame();   // the scene leaves room for the panels, but was placed before they moved
}

}
