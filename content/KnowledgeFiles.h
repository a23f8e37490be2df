#pragma once

#include "foundation/String.h"

namespace osmara::content {

// What the program knows about the structures, all from their one list. The texts are samples made from names.
// Each returns whether the file was written.
bool WriteElements(const String& path);
bool WriteBodyAreas(const String& path);
bool WriteSliceThicknesses(const String& path);
bool WriteDiagnosticInformation(const String& path);
bool WriteTumorStages(const String& path);
bool WriteHierarchies(const String& path);
bool WriteHierarchyList(const String& path);
bool WriteIntelligence(const String& path);
bool WriteNotices(const String& path);

struct SampleRule {
    int key;
    const char *title, *report, *child;
};
inline constexpr SampleRule sampleRules[] = {
    {1, "Motor pathway",
     "Sample rule: a lesion in the precentral gyrus or the internal capsule may weaken the opposite side.",
     "Precentral gyrus"},
    {2, "Airway", "Sample rule: a lesion in the larynx or the trachea may narrow the airway.", "Larynx"},
};

}
