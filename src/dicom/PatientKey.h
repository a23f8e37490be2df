#pragma once

#include "foundation/String.h"

#include <compare>

namespace osmara {

// By which one patient's files are known. Names may end in empty components, which count for nothing: "One^Patient" and
// "One^Patient^^^" are one.
struct PatientKey {
    PatientKey(String patientId, const String& patientName) : id(std::move(patientId))
    {
        const auto endBefore = [&](const char* fillers) { name.erase(name.find_last_not_of(fillers) + 1); };
        for (const char letter : patientName) {
            if (letter == '=')   // the same name in other characters follows
                endBefore("^ ");
            name.push_back(letter);
        }
        endBefore("^ =");
    }
    auto operator<=>(const PatientKey&) const = default;

    String id, name;
};

// And one study's. Copies of it may stand under the names of two patients.
struct StudyKey {
    auto operator<=>(const StudyKey&) const = default;

    PatientKey patient;
    String uid;
};

}
