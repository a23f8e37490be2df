#pragma once

#include "dicom/DicomDirectory.h"
#include "dicom/ImportDicomPatient.h"
#include "dicom/ImportDicomSeries.h"
#include "dicom/ImportDicomStudy.h"

namespace osmara {

// Of all patients and studies, in the order of the tree.
inline std::vector<std::shared_ptr<ImportDicomSeries>> AllSeries(const DicomDirectory& directory)
{
    std::vector<std::shared_ptr<ImportDicomSeries>> all;
    for (const auto& patient : directory.GetPatients())
        for (const auto& study : patient->GetChildren())
            for (const auto& series : study->GetSeries())
                all.push_back(series);
    return all;
}

}
