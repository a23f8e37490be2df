#pragma once

#include "dicom/StructureSet.h"

namespace osmara {

class BasicVolumeTexture;
class PlanDose;
class SeriesImport;
class StudyReferences;
struct ScanIdentity;

// The scan to which a structure of a plan will belong.
struct RegionScan {
    std::weak_ptr<BasicVolumeTexture> scan;
    std::shared_ptr<const ScanIdentity> scanIdentity;   // becomes the structure's Element::scanIdentity
    String structureSetUid;                             // of the set that contains the structure
};
using RegionScans = std::map<int32_t, RegionScan>;   // by ROI number

// Finds the scan of each region. `scans` must begin with the likeliest one. Empty if there are no scans.
RegionScans AssignRegionsToScans(const RTStructureMap& regions, const StudyReferences& studyReferences,
                                 const std::vector<std::shared_ptr<BasicVolumeTexture>>& scans);

// Adds a warning to the message after the import, if the frame of reference of contours belongs to no scan.
void ReportMisplacedRegions(SeriesImport& import, const RTStructureMap& regions, const RegionScans& scansOfRegions);

// Selects the dose that the histograms use, and hides the other loaded ones. If that dose is not from the structures'
// own plan, the notice after the import says so.
void ShowHistogramDose(SeriesImport& import, const std::vector<std::shared_ptr<PlanDose>>& loadedDoses,
                       const RegionScans& scansOfRegions, const StudyReferences& references);

}
