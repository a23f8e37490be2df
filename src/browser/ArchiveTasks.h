#pragma once

#include "foundation/String.h"

#include <memory>

namespace osmara {

class DicomDirectory;
class ImportDicomPatient;
class ImportDicomStudy;

// The row under "Archive" that has the study already, under the ID and the description of that time: the latest. Null
// without any.
std::shared_ptr<ImportDicomPatient> FindArchived(const ImportDicomStudy& study);

// Archives a study, lists it under "Archive" and tells the user how it went. On a thread of its own.
void ArchiveStudyTask(const std::shared_ptr<ImportDicomStudy>& study, const String& patientId,
                      const String& description);

// Fills the collection from the program's archive, on a new thread.
void StartLoadingArchive(const std::shared_ptr<DicomDirectory>& collection);

}
