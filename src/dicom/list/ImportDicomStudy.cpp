#include "dicom/list/ImportDicomStudy.h"

#include "dicom/list/IdentifyingTags.h"
#include "dicom/list/ImportDicomPatient.h"
#include "dicom/list/ImportDicomSeries.h"
#include "dicom/pixels/ImageRecord.h"
#include "foundation/DateTime.h"
#include "foundation/Paths.h"

namespace osmara {

// Called once for a new study, with its first file, before the study is in the list of its patient.
void ImportDicomStudy::Initialize(const std::shared_ptr<ImportDicomPatient>& patient,
                                  const std::shared_ptr<DcmDataset>& dataset, const String& path,
                                  DeferredSignals& deferredSignals)
{
    SetParent(patient);
    AddFile(dataset, path, deferredSignals);
}

// Called by DicomDirectory::AddFile, which sends the deferred signals after it has released its lock.
void ImportDicomStudy::AddFile(const std::shared_ptr<DcmDataset>& dataset, const String& path,
                               DeferredSignals& deferredSignals)
{
    AddFolder(GetDirectory(path));
    lastFileMs = Milliseconds();
    UpdateTexts(dataset);

    const String seriesUid = GetDatasetString(dataset, DCM_SeriesInstanceUID);
    if (const auto knownSeries = FindSeries(seriesUid)) {
        knownSeries->AddFile(dataset, path, deferredSignals);
        UpdateFlagsFrom(*knownSeries);
        return;
    }
    const auto series = std::make_shared<ImportDicomSeries>();
    series->Initialize(shared_from_this(), dataset, path, deferredSignals);
    AppendChild(seriesUid, series);
    UpdateFlagsFrom(*series);
    deferredSignals.push_back([study = shared_from_this(), series] { study->SeriesAdded(series); });
}

// The texts come from the first file. If that arrives again, it may be a corrected version. Call this before the file's
// series is added.
void ImportDicomStudy::UpdateTexts(const std::shared_ptr<DcmDataset>& dataset)
{
    const bool isFirstFile = GetChildCount() == 0;
    if (!isFirstFile && !tags.AreFromDataset(dataset))
        return;
    tags.Copy(dataset, StudyTags);
    tags.Copy(dataset, PatientTags);
}

void ImportDicomStudy::AddSeries(const std::shared_ptr<ImportDicomSeries>& series)
{
    if (AppendChild(series->GetTag(DCM_SeriesInstanceUID), series))
        SeriesAdded(series);
}

std::shared_ptr<ImportDicomSeries> ImportDicomStudy::FindSeries(const String& seriesInstanceUid) const
{
    return FindChild(seriesInstanceUid);
}

// Called before a study is imported, because archived series are not classified when they are listed.
void ImportDicomStudy::ClassifySeries()
{
    for (const auto& series : GetSeries()) {
        series->ClassifySeries();
        UpdateFlagsFrom(*series);
    }
}

// The study has these flags as soon as one of its series has them, and keeps them.
void ImportDicomStudy::UpdateFlagsFrom(const ImportDicomSeries& series)
{
    if (series.IsRtStructureSet())
        hasRtStructureSet = true;
    if (series.IsRtDose())
        hasRtDose = true;
}

}
