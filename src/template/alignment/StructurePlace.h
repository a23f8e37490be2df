#pragma once

#include <glm/mat4x4.hpp>

#include <memory>
#include <optional>

namespace osmara {

class BasicVolumeTexture;
class BodyArea;
class Element;

// From the space of a structure's mesh to the scene: where it is drawn, by the placements of this moment. The
// template's structures and tools lie in the template; a plan's structures, loops and the drill's channel lie in their
// scan's box, and the tools of the set of volumes lie in the set. Any thread.
glm::dmat4 SceneFromStructure(const BodyArea& area, const Element& structure);

// From the template, and from a volume's box, to the scene, in the same way.
glm::dmat4 SceneFromTemplate(const BodyArea& area);
glm::dmat4 SceneFromVolume(const BodyArea& area, const BasicVolumeTexture& volume);

// Where the structure is drawn against that volume, or without one against the template; none once it has left the
// scene.
std::optional<glm::dmat4> PlaceAgainst(const BodyArea& area, const Element& structure,
                                       const BasicVolumeTexture* volume);

// The volume of the scene in whose box the structure lies; null for all other structures.
std::shared_ptr<BasicVolumeTexture> FindVolumeOf(const BodyArea& area, const Element& structure);

}
