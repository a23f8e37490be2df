#include "dicom/list/SliceOrder.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace osmara {

SliceKey::SliceKey(const ImageGeometry& geometry, uint64_t arrival)
    : kind(geometry.kind), locationMm(geometry.sliceLocationMm), acquisitionNumber(geometry.acquisitionNumber),
      instanceNumber(geometry.instanceNumber), arrival(arrival)
{
}

// Returns the values by which images are sorted, the most important one first. Images without a location come after the
// others of their kind. Their NaN is replaced, because it is neither before nor after any other number.
static auto GetSortingValues(const SliceKey& key)
{
    const int kindFromSliceToNote = -int(key.kind);   // slices have the largest value
    const bool lacksLocation = std::isnan(key.locationMm);
    const float locationMm = lacksLocation ? 0 : key.locationMm;
    constexpr int32_t unknown = -1;   // like all negative numbers
    const int32_t acquisition = std::max(key.acquisitionNumber, unknown);
    return std::tuple(kindFromSliceToNote, lacksLocation, locationMm, acquisition, key.instanceNumber, key.arrival);
}

bool SliceKey::operator<(const SliceKey& other) const
{
    return GetSortingValues(*this) < GetSortingValues(other);
}

}
