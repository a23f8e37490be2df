#pragma once

#include "gl/GLName.h"

#include <glm/vec3.hpp>

#include <memory>
#include <span>
#include <vector>

namespace osmara {

class BasicVolumeTexture;
class Element;
class ElementGroup;

// A grid bends only the meshes that are drawn. These make the meshes follow that are picked and measured.

// Each imprint starts from the undeformed meshes. Needs a current context, and a grid whose passes are finished. When
// it is false no mesh was replaced.
bool ImprintDisplacement(const ElementGroup& group, const std::shared_ptr<BasicVolumeTexture>& grid,
                         const glm::dvec3& extentMm);
void ResetReferenceMeshes(const ElementGroup& group);

std::vector<std::shared_ptr<Element>> ListMeshedStructures(const ElementGroup& group);

// Moves points through a grid as the drawing does. It stays with the context in which it was made.
class PointDisplacer {
public:
    PointDisplacer(std::shared_ptr<BasicVolumeTexture> grid, const glm::dvec3& extentMm);

    bool Displace(std::span<float> coordinates) const;   // x, y, z of each point, in place

private:
    const std::shared_ptr<BasicVolumeTexture> grid;
    const glm::vec3 extentMm;
    BufferName input, output;
    VertexArrayName vertexArray;
    FramebufferName nowhere;
};

}
