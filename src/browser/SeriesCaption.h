#pragma once

#include "foundation/String.h"

namespace osmara {

class ImportDicomSeries;

// Two lines: "Head\t(3/120)" and "[4] 20250131 120000". The index counts from 0.
String SeriesCaption(const ImportDicomSeries& series, size_t image);

// "Patients: 1, Studies: 1, Series: 3, Images: 120": what the program holds.
String RecordCounts();

}
