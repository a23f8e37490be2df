#pragma once

#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>

#include <vector>

class vtkPolyData;

namespace osmara {

// One line in which a plane meets a surface. A closed one does not repeat its first point; an open one, of an open
// surface, has both its ends. Which way it runs tells nothing: inside is what lies in an odd number of loops.
struct SliceLoop {
    std::vector<glm::dvec2> points;
    bool isClosed = true;
};
using SliceLoops = std::vector<SliceLoop>;

// Cuts the mesh, placed by the matrix, with the planes z = height, which must ascend: the loops of each plane. Every
// triangle is looked at once. What lies in a plane counts as below it, so that of two solids which touch there exactly
// one is cut. The mesh may be null.
std::vector<SliceLoops> SliceMesh(vtkPolyData* mesh, const glm::dmat4& matrix, const std::vector<double>& heights);

}
