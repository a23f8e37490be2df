#include "dicom/list/SliceOrder.h"

#include <cmath>
#include <tuple>

namespace osmara {

SliceKey::SliceKey(const ImageGeometry& geometry, uint64_t arrival)
    : kind(geometry.kind), locationMm(geometry.sliceLocationMm), acquisitionNumber(geometry.acquisitionNumber),
      instanceNumber(geometry.instanceNumber), arrival(arrival)
{
}

// Compares the most important difference first. Numbers that a file lacks are skipped, or come last: a location that is
// NaN would otherwise be neither before nor after any other, which std::sort doesn't allow.
bool SliceKey::operator<(const SliceKey& other) const
{
    if (kind != other.kind)
        return kind > other.kind;   // slices have the largest value

    const bool hasLocation = !std::isnan(locationMm), hasOtherLocation = !std::isnan(other.locationMm);
    if (hasLocation != hasOtherLocation)
        return hasLocation;
    if (hasLocation && locationMm != other.locationMm)
        return locationMm < other.locationMm;

    const bool areAcquisitionsUnknown = acquisitionNumber < 0 && other.acquisitionNumber < 0;
    if (!areAcquisitionsUnknown && acquisitionNumber != other.acquisitionNumber)
        return acquisitionNumber < other.acquisitionNumber;
    return std::tie(instanceNumber, arrival) < std::tie(other.instanceNumber, other.arrival);
}

}
