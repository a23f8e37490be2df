#pragma once

#include <glm/mat4x4.hpp>

#include <optional>

namespace osmara {

class AlignmentFiles;
class BasicVolumeTexture;
class DataSynk;

// How two scans lie on one another since somebody laid them so by hand. Each pair has a file of its own: so it holds
// whichever of them comes first, and whatever else is in the scene. It is passed over when the images of one have got
// another place since.
void SaveRegistration(AlignmentFiles& files, const DataSynk& scene, const BasicVolumeTexture& one,
                      const BasicVolumeTexture& other);

// From the box of the other one to that of the first.
std::optional<glm::dmat4> FindRegistration(const AlignmentFiles& files, const DataSynk& scene,
                                           const BasicVolumeTexture& one, const BasicVolumeTexture& other);

}
