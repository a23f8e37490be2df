#include "rt/StudyTexts.h"

#include "dicom/ImportDicomImage.h"
#include "dicom/ImportDicomSeries.h"
#include "dicom/ImportDicomStudy.h"

#include <algorithm>

namespace osmara {

String FindTag(const ImportDicomSeries& series, const DcmTagKey& tag)
{
    const auto image = series.GetChild(0);
    const String told = image ? image->GetTag(tag) : String();
    return told.empty() ? series.GetTag(tag) : told;
}

String FindTag(const ImportDicomStudy& study, const DcmTagKey& tag)
{
    const auto all = study.GetSeries();
    if (all.empty())
        return study.GetTag(tag);
    const auto scan =
        std::ranges::find_if(all, [](const auto& series) { return series->IsMonochrome() && !series->IsRtDose(); });
    return FindTag(scan == all.end() ? *all[0] : **scan, tag);
}

}
