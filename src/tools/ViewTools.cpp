#include "tools/ViewTools.h"

#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "tools/controls/LightingForm.h"
#include "tools/controls/OpacityForm.h"
#include "tools/imagesets/VolumeForm.h"
#include "tools/windowing/WindowHistogram.h"
#include "tools/windowing/WindowingForm.h"

namespace osmara {

// Enters the lighting form, "Rendering" (WindowingForm), "Controls" (OpacityForm) and "Volumes" into the feature table.
// The numbers are top, left, width and height of each form; a form is never smaller than its content. `openingSteps`
// lists what happens when a body area is opened, and `homeSteps` what happens when the user presses "Home".
void AddViewTools(FeatureTable& table)
{
    table.forms[ToolForm::Lighting].make = [] {
        return MakeForm(LightingFormInstance, "LightingForm", 350, 350, 400, 100);
    };
    // Opens below the scan and its 3D view, and beside the buttons of the quad view and the rows of "Volumes".
    table.forms[ToolForm::Rendering].make = [] {
        return MakeForm(WindowingFormInstance, "WindowForm", GuiHeight() - 270, 110, 600, 200);
    };
    table.forms[ToolForm::Controls].make = [] { return MakeForm(OpacityFormInstance, "OpacityForm", 0, 0, 400, 100); };
    table.forms[ToolForm::Volume].make = [] {
        return MakeForm(VolumeFormInstance, "VolumeForm", 0, 0, GuiHeight() - 120, GuiHeight() - 120);
    };
    table.showsPreview3D = [] {
        const auto volumes = VolumeFormInstance.Get();
        return volumes && volumes->IsShowing3DPreview();
    };

    table.openingSteps[OpeningStep::ShowControls] = [](int) {
        constexpr bool raise = true;
        if (const auto controls = OpacityFormInstance.Get())
            controls->Show(raise);
    };
    table.openingSteps[OpeningStep::ResetRendering] = [](int) {
        if (const auto rendering = WindowingFormInstance.Get())
            rendering->histogramView->ClearTransferFunction();
    };
    table.homeSteps[HomeStep::HideRendering] = [] {
        if (const auto rendering = WindowingFormInstance.Get())
            rendering->Hide();
    };
}

}
