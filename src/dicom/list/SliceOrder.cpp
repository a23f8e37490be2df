#include "dicom/list/SliceOrder.h"

#include <cmath>
#include <tuple>

namespace osmara {

SliceKey::SliceKey(const ImageGeometry& geometry, uint64_t arrival)
    : kind(geometry.kind), locationMm(geometry.sliceLocationMm), acquisitionNumber(geometry.acquisitionNumber),
      instanceNumber(geometry.instanceNumber), arrival(arrival)
{
}

bool SliceKey::operator<(const SliceKey& other) const
{
    if (kind != other.kind)
        return kind > other.kind;
    const bool lost = std::isnan(locationMm), otherLost = std::isnan(other.locationMm);
    if (lost != otherLost)
        return otherLost;
    if (!lost && locationMm != other.locationMm)
        return locationMm < other.locationMm;

    const bool bothUnknown = acquisitionNumber < 0 && other.acquisitionNumber < 0;
    if (!bothUnknown && acquisitionNumber != other.acquisitionNumber)
        return acquisitionNumber < other.acquisitionNumber;
    return std::tie(instanceNumber, arrival) < std::tie(other.instanceNumber, other.arrival);
}

}
