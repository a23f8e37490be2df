#pragma once

#include "rt/PlacedMesh.h"

namespace osmara {

class BasicVolumeTexture;
class BodyArea;
class Element;
class PlanDose;
class VolumeTexture;
struct ScanMark;

// These functions find the scan and the dose for calculations with a structure. Its volume, its exported contours and
// its stencil (a copy of the scan's voxels inside the structure) are calculated on its own scan, or, for an organ of
// the template, on the scan on which the template is placed. The dose is that of the structure's own plan, or else
// preferably a visible one.

std::shared_ptr<BasicVolumeTexture> FindScanOf(const Element& structure);   // null if there is none

// `structure` is the structure's scan mark, null for an organ. A plan's structure only uses doses on its own scan.
// Organs and structures that the user has drawn use any dose of the patient. Null if there is no such dose.
std::shared_ptr<PlanDose> FindDoseOf(const VolumeTexture& set, const std::shared_ptr<const ScanMark>& structure);

// Returns the structure's reference mesh, which includes the deformation, and its transform to that volume. If the same
// scan was imported twice, a structure has the same place on both copies. If an organ has a left and a right side, only
// the ticked ones are included.
PlacedMesh PlaceInVolume(const BodyArea& area, const Element& structure, const BasicVolumeTexture& volume);

// Returns a warning if the structure may be misplaced on that volume, because the user has not registered its scan to
// the volume, or not aligned the template with it. Otherwise empty.
String PlaceNotice(const Element& structure, const std::shared_ptr<BasicVolumeTexture>& volume);

// Removes duplicates, structures without a volume, and the frames around scans.
std::vector<std::shared_ptr<Element>> KeepSolidStructures(const std::vector<std::shared_ptr<Element>>& structures);

}
