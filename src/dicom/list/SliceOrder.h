#pragma once

#include "dicom/pixels/ImageGeometry.h"

namespace osmara {

// Determines the position of an image within its series: by kind (slices first, notes last), location, acquisition
// number, instance number and arrival. Images without a usable location come after the others of their kind.
struct SliceKey {
    SliceKey(const ImageGeometry& geometry, uint64_t arrival);
    bool operator<(const SliceKey& other) const;

    ImageKind kind;
    float locationMm;
    int32_t acquisitionNumber, instanceNumber;
    uint64_t arrival;
};

}
