#include "findings/Findings.h"

#include "document/Features.h"
#include "findings/AreaOfInterestForm.h"
#include "findings/DiagnosticForm.h"
#include "findings/LogicForm.h"
#include "gui/WindowGeometry.h"

namespace osmara {

void AddFindings(FeatureTable& table)
{
    table.forms[ToolForm::AreaOfInterest].make = [] {
        AreaOfInterestFormInstance.Set(MakeControl<AreaOfInterestForm>("AreaOfInterestForm", 110, 138, 40, 40));
        return AreaOfInterestFormInstance.Get();
    };
    table.forms[ToolForm::Diagnostic].make = [] {
        const auto tool = AreaOfInterestFormInstance.Get();
        DiagnosticFormInstance.Set(
            MakeControl<DiagnosticForm>("DiagnosticForm", tool->Bottom() + 10, tool->GetLeft(), 600, GuiHeight() - tool->Bottom() - 60));
        return DiagnosticFormInstance.Get();
    };
    table.forms[ToolForm::Logic].make = [] {
        LogicFormInstance.Set(MakeControl<LogicForm>("LogicForm", 250, 250, 500, 500));
        return LogicFormInstance.Get();
    };
    table.goingHome[HomeStep::HideAreaOfInterest] = [] {
        if (const auto tool = AreaOfInterestFormInstance.Get())
            tool->SetHidden(true);
    };
    table.structureActions[StructureAction::MakeTool] = [](const StructureChoice& choice) {
        AreaOfInterestForm::CustomQEVTool(choice.structure);
    };
}

}
