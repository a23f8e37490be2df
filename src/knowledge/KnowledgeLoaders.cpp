#include "knowledge/KnowledgeLoaders.h"

#include "app/Features.h"
#include "knowledge/DiagnosticInformation.h"
#include "knowledge/Hierarchies.h"
#include "knowledge/Intelligence.h"
#include "knowledge/TumorStages.h"
#include "template/BodyAreaRecords.h"
#include "template/ElementManager.h"

namespace osmara {

void AddKnowledgeLoaders(FeatureTable& table)
{
    table.loaders[Loader::Elements] = ElementManager::StartLoading;
    table.loaders[Loader::BodyAreas] = LoadBodyAreaData;
    table.loaders[Loader::TumorStages] = LoadTumorStages;
    table.loaders[Loader::Hierarchies] = LoadHierarchies;
    table.loaders[Loader::DiagnosticInformation] = LoadDiagnosticInformation;
    table.loaders[Loader::Simulations] = Intelligence::Load;
}

}
