#pragma once

#include "browser/SeriesImport.h"
#include "dicom/StructureSet.h"
#include "rt/StudyReferences.h"

namespace osmara {

// What a plan is made of. Most systems keep all of it in one study. Others give the plan a study of its own, apart from
// its images or even from its contours: then the references tell which of the patient's studies have them, in whatever
// list they are.
struct PlanSources {
    StudyReferences references;
    std::shared_ptr<ImportDicomSeries> structureSet;   // null without any
    RTStructureMap regions = {};                       // its own
    SeriesList scans = {}, doses = {};                 // by their numbers, and behind them what other studies have

    struct SceneScan {
        std::shared_ptr<BasicVolumeTexture> volume;
        std::shared_ptr<ImportDicomSeries> series;   // null when no list has it any more
    };
    std::vector<SceneScan> scansInScene = {};   // which need not be loaded again

    bool CanBeCarried() const;   // by one of the scans
};

// Of a series that is asked for, a structure set comes in place of the planner's latest, and a scan without those of
// its study that carry nothing. Reads files.
PlanSources FindPlanSources(const ImportDicomStudy& study, const std::shared_ptr<ImportDicomSeries>& asked,
                            const std::vector<std::shared_ptr<BasicVolumeTexture>>& scene);

}
