#include "dicom/DicomDirectory.h"

#include "dicom/IdentifyingTags.h"
#include "dicom/ImageRecord.h"
#include "dicom/ImportDicomPatient.h"
#include "dicom/Toolkit.h"

namespace osmara {

DicomDirectory::DicomDirectory()
{
    PrepareDicomToolkit();
}

void DicomDirectory::AddFile(const std::shared_ptr<DcmDataset>& dataset, const String& path)
{
    const String id = GetDatasetString(dataset, DCM_PatientID);
    const String name = GetDatasetString(dataset, DCM_PatientName);

    Announcements announcements;
    {
        MutexLock adding(addLock);
        if (const auto known = FindPatient(id, name)) {
            known->AddFile(dataset, path, announcements);
        } else {
            const auto patient = std::make_shared<ImportDicomPatient>();
            patient->Initialize(shared_from_this(), dataset, path, announcements);
            Append(patient);
            announcements.push_back([directory = shared_from_this(), patient] { directory->PatientAdded(patient); });
        }
    }
    for (const auto& announce : announcements)
        announce();
}

void DicomDirectory::Append(const std::shared_ptr<ImportDicomPatient>& patient)
{
    MutexLock guard(patientLock);
    patients.push_back(patient);
    patientsByKey.emplace(PatientKey(patient->GetTag(DCM_PatientID), patient->GetTag(DCM_PatientName)), patient);
}

std::shared_ptr<ImportDicomPatient> DicomDirectory::FindPatient(const String& id, const String& name) const
{
    MutexLock guard(patientLock);
    const auto found = patientsByKey.find({id, name});
    return found == patientsByKey.end() ? nullptr : found->second;
}

std::shared_ptr<ImportDicomSeries> DicomDirectory::FindSeries(const String& seriesInstanceUid) const
{
    for (const auto& patient : GetPatients())
        if (auto series = patient->FindSeries(seriesInstanceUid))
            return series;
    return nullptr;
}

std::vector<std::shared_ptr<ImportDicomPatient>> DicomDirectory::GetPatients() const
{
    MutexLock guard(patientLock);
    return patients;
}

}
