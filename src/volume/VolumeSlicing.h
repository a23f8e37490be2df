#pragma once

#include <glm/mat4x4.hpp>
#include <glm/vec4.hpp>

#include <vector>

class vtkBoundingBox;

namespace osmara {

// A box cut into slices that face the viewer, the farthest first: triangles to draw a volume on. A vertex is a place in
// the box's own space.
struct ViewSlices {
    std::vector<glm::vec4> vertices;
    std::vector<int> planeEnds;   // the vertices of each slice end before this one
};

// The view maps the box's space to that of the eye. About one slice for every two millimetres of the diagonal.
ViewSlices MakeViewSlices(const vtkBoundingBox& box, const glm::dmat4& view);

}
