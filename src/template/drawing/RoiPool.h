#pragma once

#include "foundation/Color.h"
#include "foundation/Mutex.h"

#include <glm/vec3.hpp>

#include <memory>
#include <vector>

namespace osmara {

class Element;
struct ScanMark;

// The regions of interest that the user has drawn, each a flat solid on a scan, as a plan's contours are.
class RoiPool {
public:
    using Elements = std::vector<std::shared_ptr<Element>>;

    // Fills the outline and makes it as thick as the largest side of a voxel, half on either side of its plane. Empty
    // when that gives no solid. In the box of the scan, or without one in the template.
    std::shared_ptr<Element> Create(const std::vector<glm::dvec3>& outline, const glm::dvec3& voxelSizeMm,
                                    const Color& colour, const std::shared_ptr<const ScanMark>& scan = nullptr);
    Elements GetElements() const;   // in the order in which they were drawn
    void Remove(const Elements& removed);

private:
    mutable Mutex lock;   // guards elements
    Elements elements;
};

}
