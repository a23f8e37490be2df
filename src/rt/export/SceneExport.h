#pragma once

#include "rt/export/StructureSetWriter.h"

#include <optional>

namespace osmara {

class ImportDicomStudy;

// What the scene gives to an export into that study, as all lies at this moment. The scan is the first that came from
// the study, or else the first patient's scan; without any there are no patient's coordinates, and no result.
std::optional<StructureSetExport> GatherExport(const BodyArea& area,
                                               const std::vector<std::shared_ptr<Element>>& structures,
                                               const ImportDicomStudy& study, const String& seriesUid);

bool IsInScene(const BodyArea& area, const ImportDicomStudy& study);   // any volume of it

// The study's first folder. Not that of received files, which is deleted when the program ends.
String FindDestination(const ImportDicomStudy& study);

}
