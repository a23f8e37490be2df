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

}
