#include "app/FeatureList.h"

#include "app/SearchForm.h"
#include "browser/PACSPatientForm.h"
#include "developer/DeveloperForms.h"
#include "diffusion/DTIImportForm.h"
#include "document/Features.h"
#include "findings/Findings.h"
#include "information/HTMLForm.h"
#include "information/InfoForm.h"
#include "knowledge/DiagnosticInformation.h"
#include "knowledge/Hierarchies.h"
#include "knowledge/Intelligence.h"
#include "knowledge/TumorStages.h"
#include "navigation/IGTLForm.h"
#include "net/TavrelForm.h"
#include "nifti/NiftiSelectionForm.h"
#include "registration/AutoRegistrationForm.h"
#include "registration/BodyAreaSelectionForm.h"
#include "registration/BodyAreaTextureForm.h"
#include "registration/DisplacementForm.h"
#include "registration/KeyForm.h"
#include "registration/SmudgeForm.h"
#include "registration/SymmetryForm.h"
#include "registration/VolumeRegistrationForm.h"
#include "rt/Radiotherapy.h"
#include "structures/ElementManager.h"
#include "template/DataSynk.h"
#include "template/picture/BodyAreaRecords.h"
#include "tools/CaseTools.h"
#include "tools/ViewTools.h"
#include "tools/filters/FilterForm.h"
#include "views/StructureMenu.h"
#include "vr/HeadsetFeature.h"

namespace osmara {

// The data that a background worker loads while the user reads the licence agreement, in the order of the enum
// `Loader`.
static void AddLoaders(FeatureTable& table)
{
    table.loaders = {
        {Loader::Elements, ElementManager::StartLoading},
        {Loader::BodyAreas, LoadBodyAreaData},
        {Loader::TumorStages, LoadTumorStages},
        {Loader::Hierarchies, LoadHierarchies},
        {Loader::DiagnosticInformation, LoadDiagnosticInformation},
        {Loader::Simulations, Intelligence::Load},
    };
}

// Called once at the start, before there are other threads. Each feature enters its own functions, so the order of
// these calls doesn't matter.
void FillFeatureTable()
{
    AddLoaders(Features);
    AddScene(Features);
    AddStructureActions(Features);
    AddPageViewer(Features);
    AddInformationPanel(Features);
    AddFindings(Features);
    AddCaseTools(Features);
    AddBodyAreaSelection(Features);
    AddKeyViews(Features);
    AddDeformTool(Features);
    AddSmudgeTool(Features);
    AddVolumeRegistration(Features);
    AddFitMeasure(Features);
    AddSymmetryFinder(Features);
    AddSecond3DView(Features);
    AddViewTools(Features);
    AddNavigation(Features);
    AddHeadset(Features);
    Features.forms[ToolForm::Status].make = MakeTavrelForm;   // needs no other entry
    AddFilters(Features);
    AddPatientBrowser(Features);
    AddDiffusionImport(Features);
    AddRadiotherapy(Features);
    AddNiftiTab();              // has no entry in the table: it is a part of the patient browser
    RegisterDeveloperForms();   // have none either: they are created before the licence agreement is shown
    AddToolbar(Features);
}

}
