#include "tools/controls/PanelPlaces.h"

#include "document/Features.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MinimalForm.h"
#include "gui/tasks/FrameRequest.h"

#include <algorithm>

namespace osmara {

static constexpr int KeyWidth = 640;   // AddKeyViews makes the panel "Key" with the same width
static constexpr int LeastKeyWidth = 420;

// The panels are, from left to right, "Key", "Controls" and "Info". Returns the left edge of "Controls", which only
// moves if it would cover "Key" or "Info", or leave the window.
static int FindLeftOfControls(int currentLeft, int controlsWidth, int infoWidth)
{
    const int leftAtWindowEdge = GuiWidth() - controlsWidth, leftBesideInfo = leftAtWindowEdge - infoWidth;
    // If "Info" leaves too little room for "Key", PlaceInfo lets "Info" end above "Controls".
    const bool fitsBesideInfo = leftBesideInfo >= LeastKeyWidth;
    const int greatestLeft = fitsBesideInfo ? leftBesideInfo : leftAtWindowEdge;
    const int wantedLeft = std::max(currentLeft, KeyWidth);   // doesn't cover "Key"
    return std::max(std::min(wantedLeft, greatestLeft), 0);
}

// Places "Key" at the left edge of the window, and "Controls" beside it. If there is too little room for both, "Key"
// becomes narrower. `infoWidth` is 0 if there is no panel "Info".
static void PlaceKeyAndControls(Control& key, Control& controls, int infoWidth)
{
    controls.SetLeft(FindLeftOfControls(controls.left, controls.width, infoWidth));
    constexpr int windowEdge = 0;
    const int availableWidth = controls.left;
    key.SetBounds(key.top, windowEdge, std::min(availableWidth, KeyWidth), key.height);
}

// Places "Info" at the right edge of the window, after "Controls" has its place. "Info" reaches from the toolbar to the
// lower edge of the window or, if "Controls" is in its way, to the upper edge of that panel.
static void PlaceInfo(Control& info, const Control& controls)
{
    const int left = GuiWidth() - info.width;
    const bool isControlsInTheWay = controls.Right() > left;
    const int bottom = isControlsInTheWay ? int(controls.top) : GuiHeight();

    constexpr int gapBelowToolbar = 10;
    const auto toolbar = FindForm(ToolForm::Toolbar);
    // The current top is no substitute for the toolbar's edge: it may be from a smaller window.
    const int top = toolbar ? toolbar->Bottom() + gapBelowToolbar : int(info.top);
    info.SetBounds(top, left, info.width, bottom - top);
}

// Places "Key", "Controls" and "Info" so that they don't overlap. "Info" comes last, because its height depends on
// where "Controls" is.
void ArrangePanels(Control& controls)
{
    const auto info = FindForm(ToolForm::Info);
    const auto key = std::dynamic_pointer_cast<MinimalForm>(FindForm(ToolForm::Key));
    const int infoWidth = info ? int(info->width) : 0;
    if (key && !key->IsFloating())
        PlaceKeyAndControls(*key, controls, infoWidth);
    if (info)
        PlaceInfo(*info, controls);
    RequestFrame();   // the scene leaves room for the panels, but was placed before they moved
}

}
