#include "dicom/list/PatientKey.h"

#include "foundation/Hash.h"

namespace osmara {

// Removes empty components at the end of the name, and of each version of it if it is repeated in other scripts:
// "One^Patient^^=Eins^Patient^^" becomes "One^Patient=Eins^Patient".
PatientKey::PatientKey(String patientId, const String& patientName) : id(std::move(patientId))
{
    const auto trimEnd = [&](const char* fillers) { name.erase(name.find_last_not_of(fillers) + 1); };
    for (const char letter : patientName) {
        const bool isEndOfVersion = letter == '=';
        if (isEndOfVersion)
            trimEnd("^ ");
        name.push_back(letter);
    }
    trimEnd("^ =");
}

// The digest without the birth date comes first, so that AreOfSamePatient can compare it with a patient's whose birth
// date is unknown.
String PatientKey::Digest(const String& birthDate, const String& studyUid) const
{
    const bool isAnonymous = id.empty() || name.empty();   // then only studies can be told apart, and not patients
    const String identity = id + "\n" + name + (isAnonymous ? "\n" + studyUid : String());
    const String trimmedBirthDate = birthDate.Trim();
    return Sha1Hex(identity) + (trimmedBirthDate.empty() ? String() : Sha1Hex(identity + "\n" + trimmedBirthDate));
}

// Compares two results of PatientKey::Digest. If the birth date is known for both, they must be equal. Otherwise one is
// only the first half of the other.
bool AreOfSamePatient(const String& digest, const String& other)
{
    return !digest.empty() && !other.empty() && (digest.starts_with(other) || other.starts_with(digest));
}

}
