#include "rt/StudyTexts.h"

#include "dicom/ImportDicomImage.h"
#include "dicom/ImportDicomSeries.h"
#include "dicom/ImportDicomStudy.h"

#include <algorithm>

namespace osmara {

String FindTag(const ImportDicomSeries& series, const DcmTagKey& tag)
{
    const String known = series.GetTag(tag);
    const auto image = series.GetChild(0);
    return known.empty() && image ? image->GetTag(tag) : known;
}

String FindTag(const ImportDicomStudy& study, const DcmTagKey& tag)
{
    const String known = study.GetTag(tag);
    const auto all = study.GetSeries();
    if (!known.empty() || all.empty())
        return known;
    const auto scan = std::ranges::find_if(all, [](const auto& series) { return series->IsMonochrome() && !series->IsRtDose(); });
    return FindTag(scan == all.end() ? *all[0] : **scan, tag);
}

}
