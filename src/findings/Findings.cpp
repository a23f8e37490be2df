#include "findings/Findings.h"

#include "document/Features.h"
#include "findings/AreaOfInterestForm.h"
#include "findings/DiagnosticForm.h"
#include "findings/LogicForm.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"

#include <algorithm>

namespace osmara {

// "QEV" opens beside the scan, on which the user draws regions, and the report opens below it. This distance leaves
// room for the report and a margin. All numbers here are GUI pixels.
constexpr int DistanceFromRight = 630, ReportWidth = 600;

static std::shared_ptr<Control> MakeAreaOfInterestForm()
{
    constexpr int top = 110, width = 40, height = 40;   // grows to the size of its buttons
    return MakeForm(AreaOfInterestFormInstance, "AreaOfInterestForm", top, GuiWidth() - DistanceFromRight, width,
                    height);
}

// The report begins below the tools "QEV" and "Drill", which the user may need again, and ends above the window's edge.
static std::shared_ptr<Control> MakeReportForm()
{
    constexpr int top = 380, leastHeight = 200, distanceFromBottom = 30;
    const int height = std::max(GuiHeight() - top - distanceFromBottom, leastHeight);
    return MakeForm(DiagnosticFormInstance, "DiagnosticForm", top, GuiWidth() - DistanceFromRight, ReportWidth, height);
}

static std::shared_ptr<Control> MakeExpertForm()
{
    constexpr int top = 250, left = 250, width = 500, height = 500;
    return MakeForm(LogicFormInstance, "LogicForm", top, left, width, height);
}

// Called at the start. Adds the forms: the tool "QEV", in which the user draws regions, the report on the structures
// that they touch, and "Expert", which shows what rules conclude from these structures. Also adds what the tool "QEV"
// does when the user presses "Home", or chooses it in a structure's menu.
void AddFindings(FeatureTable& table)
{
    table.forms[ToolForm::QevTool].make = MakeAreaOfInterestForm;
    table.forms[ToolForm::Diagnostic].make = MakeReportForm;
    table.forms[ToolForm::Expert].make = MakeExpertForm;
    table.homeSteps[HomeStep::HideQevTool] = [] {
        constexpr bool hide = true;
        if (const auto tool = AreaOfInterestFormInstance.Get())
            tool->SetHidden(hide);
    };
    table.structureActions[StructureAction::MakeTool] = [](const StructureChoice& choice) {
        AreaOfInterestForm::CustomQEVTool(choice.structure);
    };
}

}
