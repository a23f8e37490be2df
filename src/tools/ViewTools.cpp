#include "tools/ViewTools.h"

#include "gui/WindowGeometry.h"
#include "tools/controls/LightingForm.h"
#include "tools/controls/OpacityForm.h"
#include "tools/imagesets/VolumeForm.h"
#include "tools/windowing/WindowHistogram.h"
#include "tools/windowing/WindowingForm.h"

namespace osmara {

template <class Kind>
static std::shared_ptr<Control> Make(Instance<Kind>& instance, const char* name, int top, int left, int width, int height)
{
    instance.Set(MakeControl<Kind>(name, top, left, width, height));
    return instance.Get();
}

void AddViewTools(FeatureTable& table)
{
    table.forms[ToolForm::Lighting].make = [] { return Make(LightingFormInstance, "LightingForm", 350, 350, 400, 100); };
    table.forms[ToolForm::Windowing].make = [] { return Make(WindowingFormInstance, "WindowForm", 150, 150, 600, 200); };
    table.forms[ToolForm::Opacity].make = [] { return Make(OpacityFormInstance, "OpacityForm", 0, 0, 400, 100); };
    table.forms[ToolForm::Volume].make = [] {
        return Make(VolumeFormInstance, "VolumeForm", 0, 0, GuiHeight() - 120, GuiHeight() - 120);
    };
    table.showsPreview3D = [] {
        const auto form = VolumeFormInstance.Get();
        return form && form->IsShowing3DPreview();
    };

    table.opening[OpeningStep::ShowOpacity] = [](int) {
        if (const auto form = OpacityFormInstance.Get())
            form->Show(true);
    };
    table.opening[OpeningStep::ResetWindowing] = [](int) {
        if (const auto form = WindowingFormInstance.Get())
            form->histogramView->ClearTransferFunction();
    };
    table.goingHome[HomeStep::HideWindowing] = [] {
        if (const auto form = WindowingFormInstance.Get())
            form->Hide();
    };
}

}
