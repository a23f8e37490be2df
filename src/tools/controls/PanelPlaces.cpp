#include "tools/controls/PanelPlaces.h"

#include "document/Features.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MinimalForm.h"
#include "gui/tasks/FrameRequest.h"

#include <algorithm>

namespace osmara {

void ArrangePanels(Control& controls)
{
    constexpr int keyWidth = 640, leastKeyWidth = 420;
    const auto info = FindForm(ToolForm::Info);
    const int atEdge = GuiWidth() - controls.width, besideInfo = atEdge - (info ? int(info->width) : 0);
    const int greatestLeft = besideInfo >= leastKeyWidth ? besideInfo : atEdge;
    if (const auto key = std::dynamic_pointer_cast<MinimalForm>(FindForm(ToolForm::Key)); key && !key->IsFloating()) {
        controls.SetLeft(std::max(std::min(std::max<int>(controls.left, keyWidth), greatestLeft), 0));
        key->SetBounds(key->top, 0, std::min<int>(controls.left, keyWidth), key->height);
    }
    if (info) {
        const int left = GuiWidth() - info->width, bottom = controls.Right() > left ? int(controls.top) : GuiHeight();
        const auto toolbar = FindForm(ToolForm::Search);
        const int top = toolbar ? toolbar->Bottom() + 10 : int(info->top);   // info->top may be from a smaller window
        info->SetBounds(top, left, info->width, bottom - top);
    }
    RequestFrame();   // the scene leaves room for the panels, but was placed before they moved
}

}
