#pragma once

#include "foundation/String.h"

#include <glm/vec3.hpp>

#include <vector>

namespace osmara {

// Whose images a volume was made of. Plain values, as the files have them: the records may be cleared long before the
// volume goes.
struct VolumeOrigin {
    String patientId, patientName;
    String characterSet;   // Specific Character Set, of the two above
    String studyUid, seriesUid, frameOfReferenceUid;

    struct Slice {
        String sopClassUid, sopInstanceUid;
        glm::dvec3 positionMm{0};   // of the image's first pixel, in the patient
    };
    std::vector<Slice> slices;   // in the volume's order
};

}
