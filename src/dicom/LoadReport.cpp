#include "dicom/LoadReport.h"

#include "dicom/RequirePixels.h"

#include <algorithm>

namespace osmara {

size_t LoadReport::CountUndecoded() const
{
    return std::count_if(slices.begin(), slices.end(), [](const Slice& slice) { return !slice.problem.empty(); });
}

bool LoadReport::HasLostFiles() const
{
    return std::ranges::find(slices, FileHasChanged, &Slice::problem) != slices.end();
}

String LoadReport::DescribeFlaws() const
{
    String lines;
    if (placeErrorMm > 0)
        lines +=
            String::Format("The slices are not evenly spaced, or some are missing: they lie %.1f to %.1f mm apart, "
                           "and are shown up to %.1f mm from their positions.\n",
                           gapsMm[0], gapsMm[1], placeErrorMm);
    if (mayBeMixed)
        lines += "Some places have fewer images than others: slices of several echoes or time points may be mixed.\n";
    if (spacingErrorMm > 0)
        lines += String::Format(
            "The slices differ in pixel spacing: pixels are shown up to %.1f mm from their places.\n", spacingErrorMm);
    if (leftOut > 0)
        lines +=
            "Images that were left out, since they cannot be read, or differ from the others in direction or size: " +
            String(leftOut) + ".\n";
    if (doubled > 0)
        lines += "Images that were left out, since another one lies at the same place: " + String(doubled) + ".\n";
    if (woven > 0)
        lines += "The slices of " + String(woven) +
                 " acquisitions alternate: what has moved between them is seen at several places.\n";
    if (superseded > 0 && !isSentAnew)
        lines +=
            "Images that were left out, since a later one at another place has the same UID: " + String(superseded) +
            ".\n";
    if (const size_t undecoded = CountUndecoded())
        lines += "Slices that could not be decoded, and are filled with zeros: " + String(undecoded) + ".\n";
    return lines;
}

String LoadReport::DescribeSets() const
{
    const String latest = isSentAnew ? "All images were sent again, at other places. Shown are the latest.\n" : "";
    if (atEachPlace <= 1)
        return latest;
    return latest +
           String::Format("%zu images lie at each place, as echoes, b-values or time points do. ", atEachPlace) +
           (common.empty() ? String("Shown is the first of each.\n") : "Shown are those with " + common + ".\n");
}

}
