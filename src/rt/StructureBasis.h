#pragma once

#include "rt/PlacedMesh.h"

namespace osmara {

class BasicVolumeTexture;
class BodyArea;
class Element;
class PlanDose;
class VolumeTexture;
struct ScanIdentity;

// All calculations with a structure get its scan and its dose from here. Organs of the template have no scan of their
// own, and use the one on which the template is placed.

std::shared_ptr<BasicVolumeTexture> FindScanOf(const Element& structure);   // null if there is none

// These return the dose that histograms count, or null if there is none. For a structure on a scan, pass its
// Element::scanIdentity. The dose of its own plan comes first, then a visible one. A plan's structure only uses doses
// on its own scan or in the same frame of reference, all others use any dose of the patient.
std::shared_ptr<PlanDose> FindDoseOf(const VolumeTexture& set, const ScanIdentity& structureIdentity);
std::shared_ptr<PlanDose> FindDoseOfOrgans(const VolumeTexture& set);   // those of the template

// Returns the structure's mesh, with any deformation that was imprinted into it, and its transform to that volume. If
// only one half of a paired organ is shown, only that half is returned.
PlacedMesh PlaceInVolume(const BodyArea& area, const Element& structure, const BasicVolumeTexture& volume);

// Returns a warning if the structure may be misplaced on that volume, because the user has not registered its scan to
// the volume, or not aligned the template with it. Otherwise empty.
String MisplacementNotice(const Element& structure, const std::shared_ptr<BasicVolumeTexture>& volume);

// Removes duplicates, structures without a volume, and the frames around scans.
std::vector<std::shared_ptr<Element>> KeepSolidStructures(const std::vector<std::shared_ptr<Element>>& structures);

}
