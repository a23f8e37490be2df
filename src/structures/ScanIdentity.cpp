#include "structures/ScanIdentity.h"

#include "dicom/list/PatientKey.h"

namespace osmara {

// Studies are of the same patient if their digests match, which are made of ID, name and birth date. But one study can
// have two digests: contours that were exported from an archived study contain the ID and the name that the user typed
// for the archive. So the same study with the same ID and name is of the same patient, too.
bool StudyIdentity::IsOfSamePatient(const StudyIdentity& other) const
{
    if (AreOfSamePatient(patientDigest, other.patientDigest))
        return true;
    const bool isSameStudy = !studyUid.empty() && studyUid == other.studyUid;
    return isSameStudy && patientId == other.patientId && patientName == other.patientName;
}

bool StudyIdentity::IsOfOtherPatient(const StudyIdentity& other) const
{
    return !patientDigest.empty() && !other.patientDigest.empty() && !IsOfSamePatient(other);
}

}
