#include "browser/SeriesCaption.h"

#include "dicom/list/ImportDicomImage.h"
#include "dicom/list/ImportDicomPatient.h"
#include "dicom/list/ImportDicomSeries.h"
#include "dicom/list/ImportDicomStudy.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcdeftag.h>

namespace osmara {

String SeriesCaption(const ImportDicomSeries& series, size_t image)
{
    return series.GetDisplayText(DCM_SeriesDescription) + "\t(" + String(image + 1) + "/" +
           String(series.CountViewableImages()) + ")\n[" + series.GetTag(DCM_SeriesNumber) + "] " +
           series.GetTag(DCM_SeriesDate) + " " + series.GetTag(DCM_SeriesTime);
}

String DescribeRecordCounts()
{
    return "Patients: " + String(ImportDicomPatient::LiveCount.load()) +
           ", Studies: " + String(ImportDicomStudy::LiveCount.load()) +
           ", Series: " + String(ImportDicomSeries::LiveCount.load()) +
           ", Images: " + String(ImportDicomImage::LiveCount.load());
}

}
