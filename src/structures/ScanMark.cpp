#include "structures/ScanMark.h"

namespace osmara {

static bool Differ(const String& text, const String& other)
{
    return !text.empty() && !other.empty() && text != other;
}

// Scanners and anonymisers fill in "O" or "***" where nobody has told them, and the first of January for a day that
// nobody knew.
static bool AreOfTwoSexes(const ScanMark& one, const ScanMark& other)
{
    return (one.sex == "F" && other.sex == "M") || (one.sex == "M" && other.sex == "F");
}

static bool AreBornApart(const ScanMark& one, const ScanMark& other)
{
    const auto isKnown = [](const String& date) { return date.size() == 8 && !date.ends_with("0101"); };
    return isKnown(one.birthDate) && isKnown(other.birthDate) && one.birthDate != other.birthDate;
}

bool ScanMark::IsOfSameStudy(const ScanMark& other) const
{
    return !studyUid.empty() && studyUid == other.studyUid && !patientId.empty() && patientId == other.patientId;
}

bool ScanMark::IsSurelyOfSamePatient(const ScanMark& other) const
{
    return IsFromScanner() && other.IsFromScanner() && !person.empty() && person == other.person &&
           !Differ(birthDate, other.birthDate) && !AreOfTwoSexes(*this, other);
}

// By the IDs. But two practices may both count from 1, and somebody may type one number for all: of name, birth date
// and sex one may have been corrected, and not two. Where an ID is missing the names speak, and only true ones: in the
// archive they are descriptions.
bool ScanMark::IsSurelyOfOtherPatient(const ScanMark& other) const
{
    const ScanMark &scan = GetScan(), &otherScan = other.GetScan();
    if (!scan.IsFromScanner() || !otherScan.IsFromScanner() || scan.IsSurelyOfSamePatient(otherScan))
        return false;
    if (Differ(scan.patientId, otherScan.patientId))
        return true;
    const bool areBornApart = AreBornApart(scan, otherScan);
    const int differences = Differ(scan.person, otherScan.person) + areBornApart + AreOfTwoSexes(scan, otherScan);
    if (differences >= 2 && !scan.IsOfSameStudy(otherScan))
        return true;
    if (!scan.patientId.empty() && !otherScan.patientId.empty())
        return false;
    const auto hasTrueName = [](const ScanMark& mark) {
        return !mark.GetPatient().name.empty() && mark.GetStudy().DigestPerson() == mark.person;
    };
    return hasTrueName(scan) && hasTrueName(otherScan) &&
           (areBornApart || scan.GetPatient().name != otherScan.GetPatient().name);
}

}
