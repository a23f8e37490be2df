#pragma once

#include "rt/export/StructureSetWriter.h"

#include <optional>

namespace osmara {

class ImportDicomStudy;

// What the scene gives to an export into that study, as all lies at this moment. The scan is one that came from the
// study, best the one that the structures lie on, and of equals one that is shown. Without any patient's scan there are
// no coordinates, and no result.
std::optional<StructureSetExport> GatherExport(const BodyArea& area,
                                               const std::vector<std::shared_ptr<Element>>& structures,
                                               const ImportDicomStudy& study, const String& seriesUid);

// That of the scan that they lie on: a plan's structures on their own, the template's on the one under it.
std::optional<StudyKey> FindStudyOf(const std::vector<std::shared_ptr<Element>>& structures);

// The study's first folder. Not that of received files, which is deleted when the program ends.
String FindDestination(const ImportDicomStudy& study);

}
