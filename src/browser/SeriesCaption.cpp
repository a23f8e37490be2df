#include "browser/SeriesCaption.h"

#include "dicom/list/ImportDicomImage.h"
#include "dicom/list/ImportDicomPatient.h"
#include "dicom/list/ImportDicomSeries.h"
#include "dicom/list/ImportDicomStudy.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcdeftag.h>

namespace osmara {

// Returns, for example, "Head\t(3/120)\n[4] 20250131 120000": description, image number, series number, date and time.
String SeriesCaption(const ImportDicomSeries& series, size_t imageIndex)
{
    const String imageNumber = String(imageIndex + 1) + "/" + String(series.CountViewableImages());
    return series.GetDisplayText(DCM_SeriesDescription) + "\t(" + imageNumber + ")\n[" +
           series.GetTag(DCM_SeriesNumber) + "] " + series.GetTag(DCM_SeriesDate) + " " + series.GetTag(DCM_SeriesTime);
}

// Counts the records that exist in memory, whatever list they belong to.
String DescribeRecordCounts()
{
    return "Patients: " + String(ImportDicomPatient::LiveCount.load()) +
           ", Studies: " + String(ImportDicomStudy::LiveCount.load()) +
           ", Series: " + String(ImportDicomSeries::LiveCount.load()) +
           ", Images: " + String(ImportDicomImage::LiveCount.load());
}

}
