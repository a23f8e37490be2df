#include "structures/ScanIdentity.h"

#include "dicom/list/PatientKey.h"

#include <tuple>

namespace osmara {

// `patientDigest` is a hash of ID, name and birth date.
bool StudyIdentity::IsOfSamePatient(const StudyIdentity& other) const
{
    if (AreOfSamePatient(patientDigest, other.patientDigest))
        return true;
    // Contours that were exported from an archived study have the ID and name that the user typed for the archive, but
    // another digest.
    const auto getVisibleIdentity = [](const StudyIdentity& identity) {
        return std::tie(identity.studyUid, identity.patientId, identity.patientName);
    };
    return !studyUid.empty() && getVisibleIdentity(*this) == getVisibleIdentity(other);
}

bool StudyIdentity::IsOfOtherPatient(const StudyIdentity& other) const
{
    return !patientDigest.empty() && !other.patientDigest.empty() && !IsOfSamePatient(other);
}

}
