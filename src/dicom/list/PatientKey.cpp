#include "dicom/list/PatientKey.h"

#include "foundation/Hash.h"

namespace osmara {

// Removes empty components at the end of the name, and of each version of it if it is repeated in other scripts:
// "One^Patient^^=Eins^Patient^^" becomes "One^Patient=Eins^Patient". The archive stores digests of the result, so it
// must stay the same in later versions of the program.
static String WithoutEmptyComponents(const String& patientName)
{
    String name;
    const auto trimEnd = [&](const char* fillers) { name.erase(name.find_last_not_of(fillers) + 1); };
    for (const char letter : patientName) {
        const bool isEndOfVersion = letter == '=';
        if (isEndOfVersion)
            trimEnd("^ ");
        name.push_back(letter);
    }
    trimEnd("^ =");
    return name;
}

PatientKey::PatientKey(String patientId, const String& patientName)
    : id(std::move(patientId)), name(WithoutEmptyComponents(patientName))
{
}

// Returns a SHA-1 digest of ID and name. If the birth date is known, a second digest follows, which also contains that.
// AreOfSamePatient relies on this order. The archive stores the result, so it must stay the same in later versions of
// the program.
String PatientKey::Digest(const String& birthDate, const String& studyUid) const
{
    const bool isAnonymous = id.empty() || name.empty();   // then only studies can be told apart, and not patients
    const String identity = id + "\n" + name + (isAnonymous ? "\n" + studyUid : String());
    const String digest = Sha1Hex(identity);
    const String trimmedBirthDate = birthDate.Trim();
    if (trimmedBirthDate.empty())
        return digest;
    return digest + Sha1Hex(identity + "\n" + trimmedBirthDate);
}

// Compares two results of PatientKey::Digest. If the birth date is known for both, they must be equal. Otherwise one is
// only the first half of the other.
bool AreOfSamePatient(const String& digest, const String& other)
{
    return !digest.empty() && !other.empty() && (digest.starts_with(other) || other.starts_with(digest));
}

}
