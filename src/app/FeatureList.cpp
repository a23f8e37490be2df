#include "app/FeatureList.h"

#include "app/Features.h"
#include "app/SearchForm.h"
#include "app/StructureMenu.h"
#include "dicom/browser/PACSPatientForm.h"
#include "knowledge/DiagnosticInformation.h"
#include "knowledge/Hierarchies.h"
#include "knowledge/Intelligence.h"
#include "knowledge/TumorStages.h"
#include "navigation/IGTLForm.h"
#include "net/TavrelForm.h"
#include "registration/BodyAreaSelectionForm.h"
#include "template/BodyAreaRecords.h"
#include "template/DataSynk.h"
#include "template/ElementManager.h"

namespace osmara {

void FillFeatureTable()
{
    Features.loaders = {
        {Loader::Elements, ElementManager::StartLoading},
        {Loader::BodyAreas, LoadBodyAreaData},
        {Loader::TumorStages, LoadTumorStages},
        {Loader::Hierarchies, LoadHierarchies},
        {Loader::DiagnosticInformation, LoadDiagnosticInformation},
        {Loader::Simulations, Intelligence::Load},
    };
    AddScene(Features);
    AddStructureActions(Features);
    AddBodyAreaSelection(Features);
    AddNavigation(Features);
    AddServerStatus(Features);
    AddPatientBrowser(Features);
    AddToolbar(Features);
}

}
