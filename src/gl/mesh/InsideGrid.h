#pragma once

#include "gl/mesh/TriangleList.h"

#include <glm/glm.hpp>

#include <vector>

namespace osmara {

// Tells the inside of a closed surface: a point lies inside when the line through it along (1, 1, 1) crosses the
// surface an odd number of times before the point and behind it.
//
// Seen along that line, the triangles lie in a grid of cells, and a point asks only those of its own cell. An edge
// between two triangles belongs to exactly one of them, so that no crossing is missed or counted twice.
class InsideGrid {
public:
    // Points and triangles must outlive the grid.
    InsideGrid(const float* points, size_t pointCount, const TriangleList& triangles);

    bool IsInside(const glm::dvec3& point) const;

private:
    // Across the line (u, v) and along it.
    struct Projected {
        double u, v, along;
    };
    static Projected Project(double x, double y, double z) { return {x - y, x + y - 2 * z, x + y + z}; }
    Projected Corner(int pointId) const;
    bool Cross(const int* triangle, const Projected& line, double& along) const;

    int Column(double u) const { return CellOf(u, minimumU, cellsPerU); }
    int Row(double v) const { return CellOf(v, minimumV, cellsPerV); }
    int CellOf(double value, double minimum, double cellsPerUnit) const;
    struct Cells {
        int firstColumn, lastColumn, firstRow, lastRow;
    };
    Cells CellsOf(const int* triangle) const;
    size_t CountEntries() const;   // of all triangles in all their cells
    template <class Action>
    void ForEachCell(const int* triangle, Action action) const;

    const float* points;
    const TriangleList& triangles;
    int side;   // cells in a row, and rows
    double minimumU, minimumV, cellsPerU, cellsPerV;
    std::vector<unsigned> firstInCell;   // one more than cells: where each cell's part of trianglesInCells begins
    std::vector<unsigned> trianglesInCells;
};

}
