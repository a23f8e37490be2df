#include "structures/ScanMark.h"

namespace osmara {

bool ScanMark::IsSurelyOfSamePatient(const ScanMark& other) const
{
    return IsFromScanner() && other.IsFromScanner() && !person.empty() && person == other.person;
}

// By the IDs. Only where one is missing the names speak, and only true ones: in the archive they are descriptions.
bool ScanMark::IsSurelyOfOtherPatient(const ScanMark& other) const
{
    const ScanMark &scan = GetScan(), &otherScan = other.GetScan();
    if (!scan.IsFromScanner() || !otherScan.IsFromScanner() || scan.IsSurelyOfSamePatient(otherScan))
        return false;
    if (!scan.patientId.empty() && !otherScan.patientId.empty())
        return scan.patientId != otherScan.patientId;
    const auto hasTrueName = [](const ScanMark& mark) {
        return !mark.GetPatient().name.empty() && mark.GetStudy().DigestPerson() == mark.person;
    };
    return hasTrueName(scan) && hasTrueName(otherScan) && scan.GetPatient().name != otherScan.GetPatient().name;
}

}
