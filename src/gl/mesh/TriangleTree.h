#pragma once

#include "gl/mesh/TriangleList.h"

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>

#include <array>
#include <vector>

namespace osmara {

// Boxes within boxes around the triangles of a mesh. It never changes, so any number of threads may ask at once.
class TriangleTree {
public:
    // Points and triangles must outlive the tree; there is at least one triangle, and all points are finite.
    TriangleTree(const float* points, const TriangleList& triangles);

    // Adds every place at which the segment passes through a triangle, or misses one by no more than the tolerance.
    void FindCrossings(const glm::dvec3& a, const glm::dvec3& b, double tolerance,
                       std::vector<glm::dvec3>& places) const;

    // The point of the placed surface that is closest to the given one. The matrix may stretch: what is closest before
    // it need not be so afterwards.
    glm::dvec3 FindClosestPoint(const glm::dvec3& point, const glm::dmat4& placement) const;

private:
    struct Node {
        glm::vec3 low, high;
        unsigned first, count;   // a leaf's part of `order`; with a count of 0, the first of two children
    };
    struct Segment;
    struct Nearest;
    using Corners = std::array<glm::dvec3, 3>;

    Corners CornersOf(unsigned triangle) const;
    void Build(size_t node, const std::vector<glm::vec3>& centres);
    void Cross(const Node& node, const Segment& segment, std::vector<glm::dvec3>& places) const;
    void Approach(const Node& node, Nearest& nearest) const;

    const float* points;
    const TriangleList& triangles;
    std::vector<Node> nodes;
    std::vector<unsigned> order;
};

}
