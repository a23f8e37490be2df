#include "findings/Findings.h"

#include "document/Features.h"
#include "findings/AreaOfInterestForm.h"
#include "findings/DiagnosticForm.h"
#include "findings/LogicForm.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"

#include <algorithm>

namespace osmara {

void AddFindings(FeatureTable& table)
{
    // The tool opens beside the scan, on which the user draws regions, and the report opens below the tool.
    static constexpr int distanceFromRight = 630;   // the width of the report and a margin
    table.forms[ToolForm::AreaOfInterest].make = [] {
        constexpr int top = 110, width = 40, height = 40;   // grows to the size of its buttons
        return MakeForm(AreaOfInterestFormInstance, "AreaOfInterestForm", top, GuiWidth() - distanceFromRight, width,
                        height);
    };
    table.forms[ToolForm::Diagnostic].make = [] {
        constexpr int top = 380;   // below "QEV" and "Drill", which the user may need again
        constexpr int width = 600, leastHeight = 200, distanceFromBottom = 30;
        const int height = std::max(GuiHeight() - top - distanceFromBottom, leastHeight);
        return MakeForm(DiagnosticFormInstance, "DiagnosticForm", top, GuiWidth() - distanceFromRight, width, height);
    };
    table.forms[ToolForm::Logic].make = [] {
        constexpr int top = 250, left = 250, width = 500, height = 500;
        return MakeForm(LogicFormInstance, "LogicForm", top, left, width, height);
    };

    table.goingHome[HomeStep::HideAreaOfInterest] = [] {
        constexpr bool hide = true;
        if (const auto tool = AreaOfInterestFormInstance.Get())
            tool->SetHidden(hide);
    };
    table.structureActions[StructureAction::MakeTool] = [](const StructureChoice& choice) {
        AreaOfInterestForm::CustomQEVTool(choice.structure);
    };
}

}
