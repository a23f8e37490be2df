#pragma once

#include "dicom/archive/ArchiveIndex.h"
#include "foundation/ResolvedFolder.h"
#include "foundation/StopFlag.h"

#include <map>

namespace osmara {

class ImportDicomImage;

// Anonymised copies of a study's files in one folder. The records are left as they are, and load no pixels.
class StudyCopy {
public:
    StudyCopy(const ImportDicomStudy& study, ResolvedFolder folder, String patientId, String patientName);

    // Copies the images that the study has gained since the last call; false when there are none. Throws the reason
    // when one cannot be copied, and when `isCancelled` says so.
    bool WriteWhatIsNew(const StopFlag& isCancelled);

    const std::vector<ArchivedSeries>& Series() const { return series; }
    // As DescribeInstance gives them, by the files that they came from.
    const std::map<String, String>& Instances() const { return instances; }

private:
    String Copy(const ImportDicomImage& image, const String& name) const;   // describes it

    const ImportDicomStudy& study;
    const ResolvedFolder folder;
    const String patientId, patientName;

    std::vector<ArchivedSeries> series;
    std::map<std::pair<size_t, String>, size_t> fileNumbers;   // by series and path
    std::map<String, String> instances;
};

}
