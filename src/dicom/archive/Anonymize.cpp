#include "dicom/archive/Anonymize.h"

#include "dicom/files/CharacterSet.h"
#include "dicom/files/DicomItem.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcdatset.h>
#include <dcmtk/dcmdata/dcdeftag.h>

namespace osmara {

namespace {

const DcmTagKey removedElements[] = {
    DCM_PatientBirthName,
    DCM_PatientBirthDate,
    DCM_PatientBirthTime,
    DCM_PatientSize,
    DCM_PatientWeight,
    DCM_Occupation,
    DCM_RETIRED_OtherPatientIDs,
    DCM_OtherPatientNames,
    DCM_AdditionalPatientHistory,
    DCM_AdmittingDiagnosesDescription,
    DCM_AdmittingDate,
    DCM_AdmittingTime,
    DCM_RETIRED_MedicalRecordLocator,
    DCM_PatientComments,
    DCM_InstitutionAddress,
    DCM_InstitutionalDepartmentName,
    DCM_ReferringPhysicianName,
    DCM_ReferringPhysicianAddress,
    DCM_ReferringPhysicianTelephoneNumbers,
    DCM_PerformingPhysicianName,
    DCM_NameOfPhysiciansReadingStudy,
    DCM_PhysiciansOfRecord,
    DCM_InstanceCreatorUID,
    DCM_StationName,
    DCM_OperatorsName,
    DCM_ReferencedSOPInstanceUID,
    DCM_DerivationDescription,
    DCM_DeviceSerialNumber,
};

// Replaces the text of an element, in the file's character set. Adds no element that the file lacks. Returns false if
// the text could not be stored.
bool ReplaceText(DcmDataset& dataset, const DcmTagKey& tag, const String& text)
{
    if (!dataset.tagExists(tag))
        return true;
    const String characterSet = ReadItemStringArray(&dataset, DCM_SpecificCharacterSet);
    return dataset.putAndInsertString(tag, ToCharacterSet(text, characterSet).c_str()).good();
}

}

bool Anonymize(DcmDataset& dataset, const String& patientId, const String& patientName)
{
    for (const DcmTagKey& tag : removedElements)
        dataset.findAndDeleteElement(tag);
    return ReplaceText(dataset, DCM_PatientName, patientName) && ReplaceText(dataset, DCM_PatientID, patientId);
}

}
