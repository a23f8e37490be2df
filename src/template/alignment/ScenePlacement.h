#pragma once

#include "template/alignment/TemplatePlacement.h"
#include "volume/VolumePlacement.h"

#include <glm/mat3x3.hpp>

namespace osmara {

// Template and scans as they lie in the scene together. All that happens here leaves each structure on its voxels. The
// scans of a patient move and turn, but keep their shape: what a template that is turned and stretched would have to
// bend in them, it takes upon itself.
struct ScenePlacement {
    TemplatePlacement bodyArea;
    glm::dvec3 extentMm{1};   // of the template
    VolumePlacement scans;    // of their set
    glm::dvec3 centre{0};     // of the set, as VolumeTexture::GetCenter tells it

    // One of the two stands straight in the views, and the other carries the difference. The views go along, and show
    // the same point.
    void StraightenTemplate();
    void StraightenScans();

private:
    glm::dmat4 MoveScans(const glm::dmat4& from, const VolumePlacement& to);
    void StraightenViews(const glm::dmat4& way);
};

// The template goes along the way. What rotation and scale can tell of that they tell, and only the rest is its shear.
void CarryTemplate(TemplatePlacement& place, const glm::dvec3& extentMm, const glm::dmat4& way);

// What stands in a set goes where the matrix leads; the set turns about the centre.
void SetMatrix(VolumePlacement& set, const glm::dmat4& matrix, const glm::dvec3& centre);
// A volume goes the way within the set, where it moves and turns but is never stretched.
void MoveInSet(VolumePlacement& volume, const glm::dmat4& way, const glm::dvec3& centre);

// Without whatever stretches or shears.
glm::dmat3 NearestRotation(const glm::dmat3& matrix);

}
