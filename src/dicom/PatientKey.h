#pragma once

#include "foundation/String.h"

#include <compare>

namespace osmara {

// By which one patient's files are known. Names may end in empty components, which count for nothing: "One^Patient" and
// "One^Patient^^^" are one.
struct PatientKey {
    PatientKey(String patientId, const String& patientName);
    auto operator<=>(const PatientKey&) const = default;

    String id, name;
};

// And one study's. Copies of it may stand under the names of two patients.
struct StudyKey {
    auto operator<=>(const StudyKey&) const = default;

    // Equal for studies that are surely of one person, and made of ID and name at once, so that trying numbers finds
    // nobody. Scanners give "0" to all who have no ID yet, and anonymisers empty texts: with one text alone, a person
    // is known within the study and not beyond.
    String DigestPerson() const;

    PatientKey patient;
    String uid;
};

}
