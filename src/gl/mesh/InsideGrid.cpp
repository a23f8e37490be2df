#include "gl/mesh/InsideGrid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace osmara {

// The most cells in a row or column: enough for one triangle per cell in a mesh of 65,536 triangles.
static constexpr int MaxCellsPerSide = 256;

// Begins with about one cell for each triangle. ChooseCellSize may reduce this, so it must come before SortIntoCells.
InsideGrid::InsideGrid(const float* points, size_t pointCount, const TriangleList& triangles)
    : points(points), triangles(triangles),
      side(std::clamp(static_cast<int>(std::sqrt(static_cast<double>(triangles.Count()))), 1, MaxCellsPerSide))
{
    ChooseCellSize(pointCount);
    SortIntoCells();
}

// Divides the extent of the projected points, which ends at these coordinates, into side x side cells.
void InsideGrid::FitCells(double maximumU, double maximumV)
{
    cellsPerU = maximumU > minimumU ? side / (maximumU - minimumU) : 0;
    cellsPerV = maximumV > minimumV ? side / (maximumV - minimumV) : 0;
}

// Fits the grid to the extent of the projected points, whose coordinates are u and v. Each triangle has an entry in
// every cell that it overlaps. If there are many large triangles, such as the lids of extruded contours, this makes the
// grid coarser: otherwise the entries could need gigabytes.
void InsideGrid::ChooseCellSize(size_t pointCount)
{
    constexpr double infinity = std::numeric_limits<double>::infinity();
    double maximumU = -infinity, maximumV = -infinity;
    minimumU = minimumV = infinity;
    for (size_t i = 0; i < pointCount; ++i) {
        const Projected corner = Corner(static_cast<int>(i));
        minimumU = std::min(minimumU, corner.u);
        maximumU = std::max(maximumU, corner.u);
        minimumV = std::min(minimumV, corner.v);
        maximumV = std::max(maximumV, corner.v);
    }

    constexpr size_t entriesPerTriangle = 32, entriesForAnyMesh = 1'000'000;   // an entry has four bytes
    const size_t maxEntries = entriesPerTriangle * triangles.Count() + entriesForAnyMesh;
    FitCells(maximumU, maximumV);
    while (CountEntries() > maxEntries) {   // ends with a single cell at the latest, with one entry per triangle
        side /= 2;
        FitCells(maximumU, maximumV);
    }
}

// A counting sort: counts the triangles of each cell, adds up the counts to find each cell's end, and then fills the
// cells backwards. Each new entry moves the beginning of its cell, which is correct at the end.
void InsideGrid::SortIntoCells()
{
    firstInCell.resize(size_t(side) * side + 1);
    for (size_t i = 0; i < triangles.Count(); ++i)
        ForEachCell(triangles[i], [this](size_t cell) { ++firstInCell[cell]; });

    unsigned end = 0;
    for (unsigned& entry : firstInCell) {
        end += entry;
        entry = end;
    }

    trianglesInCells.resize(end);
    for (size_t i = 0; i < triangles.Count(); ++i)
        ForEachCell(triangles[i], [this, i](size_t cell) {
            --firstInCell[cell];
            trianglesInCells[firstInCell[cell]] = unsigned(i);
        });
}

// Counts how often the surface crosses a line through the point. Inside a closed surface, both counts are odd.
bool InsideGrid::IsInside(const glm::dvec3& point) const
{
    const Projected projected = Project(point.x, point.y, point.z);
    const size_t cell = size_t(Row(projected.v)) * side + Column(projected.u);
    int crossingsBefore = 0, crossingsBehind = 0;   // a crossing exactly at the point counts for both
    for (unsigned i = firstInCell[cell]; i < firstInCell[cell + 1]; ++i) {
        double crossingAlong = 0;
        if (!FindCrossing(triangles[trianglesInCells[i]], projected, crossingAlong))
            continue;
        if (crossingAlong <= projected.along)
            ++crossingsBefore;
        if (crossingAlong >= projected.along)
            ++crossingsBehind;
    }
    return crossingsBefore % 2 == 1 && crossingsBehind % 2 == 1;
}

// Whether the triangle crosses the line that has the coordinates u and v. If so, `crossingAlong` is the position on it.
bool InsideGrid::FindCrossing(const int* triangle, const Projected& line, double& crossingAlong) const
{
    const std::array<Projected, 3> corners{Corner(triangle[0]), Corner(triangle[1]), Corner(triangle[2])};

    // Always interpolates from the edge's lower end, so that the neighbouring triangle gets exactly the same numbers.
    const auto crossingWithRow = [&line](const Projected& low, const Projected& high) -> Projected {
        const double fraction = (line.v - low.v) / (high.v - low.v);
        return {std::lerp(low.u, high.u, fraction), line.v, std::lerp(low.along, high.along, fraction)};
    };

    // Find where the triangle's edges cross the row of points with the line's v: either two edges do, or none.
    std::array<Projected, 2> edgeCrossings;
    int found = 0;
    for (int i = 0; i < 3; ++i) {
        const Projected &from = corners[i], &to = corners[(i + 1) % 3];
        const bool crossesRow = (from.v > line.v) != (to.v > line.v);
        if (!crossesRow)
            continue;
        edgeCrossings[found] = from.v > to.v ? crossingWithRow(to, from) : crossingWithRow(from, to);
        ++found;
    }
    if (found == 0)
        return false;

    // The triangle crosses the line if this is between the two edges. The right edge belongs to the neighbour.
    if (edgeCrossings[0].u > edgeCrossings[1].u)
        std::swap(edgeCrossings[0], edgeCrossings[1]);
    const auto& [left, right] = edgeCrossings;
    if (line.u < left.u || line.u >= right.u)
        return false;
    crossingAlong = std::lerp(left.along, right.along, (line.u - left.u) / (right.u - left.u));
    return true;
}

InsideGrid::Projected InsideGrid::Corner(int pointId) const
{
    const float* point = points + 3 * size_t(pointId);
    return Project(point[0], point[1], point[2]);
}

int InsideGrid::CellOf(double value, double minimum, double cellsPerUnit) const
{
    return static_cast<int>(std::clamp((value - minimum) * cellsPerUnit, 0.0, side - 1.0));
}

// The cells that the triangle's bounding box overlaps.
InsideGrid::Cells InsideGrid::CellsOf(const int* triangle) const
{
    const Projected a = Corner(triangle[0]), b = Corner(triangle[1]), c = Corner(triangle[2]);
    const double minU = std::min({a.u, b.u, c.u}), maxU = std::max({a.u, b.u, c.u});
    const double minV = std::min({a.v, b.v, c.v}), maxV = std::max({a.v, b.v, c.v});
    return {Column(minU), Column(maxU), Row(minV), Row(maxV)};
}

// Counts the entries that SortIntoCells would make: one in each cell that a triangle overlaps.
size_t InsideGrid::CountEntries() const
{
    size_t entries = 0;
    for (size_t i = 0; i < triangles.Count(); ++i) {
        const Cells cells = CellsOf(triangles[i]);
        const int columns = cells.lastColumn - cells.firstColumn + 1;
        const int rows = cells.lastRow - cells.firstRow + 1;
        entries += columns * rows;
    }
    return entries;
}

// Calls the action with the index of each cell that the triangle's bounding box overlaps.
template <class Action>
void InsideGrid::ForEachCell(const int* triangle, Action action) const
{
    const Cells cells = CellsOf(triangle);
    for (int row = cells.firstRow; row <= cells.lastRow; ++row)
        for (int column = cells.firstColumn; column <= cells.lastColumn; ++column)
            action(size_t(row) * side + column);
}

}
