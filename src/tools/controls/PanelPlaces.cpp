#include "tools/controls/PanelPlaces.h"

#include "document/Features.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MinimalForm.h"

#include <algorithm>

namespace osmara {

void ShareWindowWithPanels(Control& controls)
{
    constexpr int keyWidth = 640;   // where there is room
    if (const auto key = std::dynamic_pointer_cast<MinimalForm>(FindForm(ToolForm::Key)); key && !key->IsFloating()) {
        controls.SetLeft(std::max(std::min(std::max<int>(controls.left, keyWidth), GuiWidth() - controls.width), 0));
        key->SetBounds(key->top, 0, std::min<int>(controls.left, keyWidth), key->height);
    }
    if (const auto info = FindForm(ToolForm::Info)) {
        const int left = GuiWidth() - info->width, bottom = controls.Right() > left ? int(controls.top) : GuiHeight();
        info->SetBounds(info->top, left, info->width, bottom - info->top);
    }
}

}
