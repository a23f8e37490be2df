#include "dicom/PatientKey.h"

#include "foundation/Hash.h"

namespace osmara {

PatientKey::PatientKey(String patientId, const String& patientName) : id(std::move(patientId))
{
    const auto endBefore = [&](const char* fillers) { name.erase(name.find_last_not_of(fillers) + 1); };
    for (const char letter : patientName) {
        if (letter == '=')   // the same name in other characters follows
            endBefore("^ ");
        name.push_back(letter);
    }
    endBefore("^ =");
}

String StudyKey::DigestPerson() const
{
    const bool isWhole = !patient.id.empty() && !patient.name.empty();
    return Sha1Hex(patient.id + "\n" + patient.name + (isWhole ? String() : "\n" + uid));
}

}
