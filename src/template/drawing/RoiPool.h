#pragma once

#include "foundation/Color.h"
#include "foundation/Mutex.h"

#include <glm/vec3.hpp>

#include <memory>
#include <vector>

namespace osmara {

class Element;

// The regions of interest that the user has drawn, each a flat solid.
class RoiPool {
public:
    // Fills the outline and makes it as thick as the largest side of a voxel, half on either side of its plane. Empty
    // when that gives no solid.
    std::shared_ptr<Element> Create(const std::vector<glm::dvec3>& outline, const glm::dvec3& voxelSizeMm,
                                    const Color& colour);
    std::vector<std::shared_ptr<Element>> GetElements() const;   // in the order in which they were drawn
    void Clear();

private:
    mutable Mutex lock;   // guards elements
    std::vector<std::shared_ptr<Element>> elements;
};

}
