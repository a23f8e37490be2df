#include "structures/ScanIdentity.h"

#include "dicom/list/PatientKey.h"

#include <tuple>

namespace osmara {

bool StudyIdentity::IsOfSamePatient(const StudyIdentity& other) const
{
    const auto told = [](const StudyIdentity& scanIdentity) {
        return std::tie(scanIdentity.studyUid, scanIdentity.patientId, scanIdentity.patientName);
    };
    // Contours that were exported from an archived study have the ID and name that the user typed for the archive, but
    // another `person`.
    return AreOfSamePatient(patientDigest, other.patientDigest) || (!studyUid.empty() && told(*this) == told(other));
}

bool StudyIdentity::IsOfOtherPatient(const StudyIdentity& other) const
{
    return !patientDigest.empty() && !other.patientDigest.empty() && !IsOfSamePatient(other);
}

}
