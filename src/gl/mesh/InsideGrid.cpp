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
    extent = FindExtent(pointCount);
    ChooseCellSize();
    SortIntoCells();
}

// Divides the extent into side x side cells.
void InsideGrid::FitCells()
{
    const double sizeU = extent.maximumU - extent.minimumU, sizeV = extent.maximumV - extent.minimumV;
    cellsPerU = sizeU > 0 ? side / sizeU : 0;
    cellsPerV = sizeV > 0 ? side / sizeV : 0;
}

InsideGrid::Extent InsideGrid::FindExtent(size_t pointCount) const
{
    constexpr double infinity = std::numeric_limits<double>::infinity();
    Extent found{.minimumU = infinity, .maximumU = -infinity, .minimumV = infinity, .maximumV = -infinity};
    for (size_t i = 0; i < pointCount; ++i) {
        const Projected corner = Corner(static_cast<int>(i));
        found.minimumU = std::min(found.minimumU, corner.u);
        found.maximumU = std::max(found.maximumU, corner.u);
        found.minimumV = std::min(found.minimumV, corner.v);
        found.maximumV = std::max(found.maximumV, corner.v);
    }
    return found;
}

// Each triangle has an entry in every cell that it overlaps. If there are many large triangles, such as the lids of
// extruded contours, this makes the grid coarser: otherwise the entries could need gigabytes.
void InsideGrid::ChooseCellSize()
{
    constexpr size_t entriesPerTriangle = 32, entriesForAnyMesh = 1'000'000;   // an entry has four bytes
    const size_t maxEntries = entriesPerTriangle * triangles.Count() + entriesForAnyMesh;
    FitCells();
    while (CountEntries() > maxEntries) {   // ends with a single cell at the latest, with one entry per triangle
        side /= 2;
        FitCells();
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
        const std::optional<double> crossingAlong = FindCrossing(triangles[trianglesInCells[i]], projected);
        if (!crossingAlong)
            continue;
        if (*crossingAlong <= projected.along)
            ++crossingsBefore;
        if (*crossingAlong >= projected.along)
            ++crossingsBehind;
    }
    return crossingsBefore % 2 == 1 && crossingsBehind % 2 == 1;
}

// Returns the point with this v on an edge. Always interpolates from the edge's lower end, so that both triangles of
// the edge get exactly the same numbers.
InsideGrid::Projected InsideGrid::PointOnEdge(const Projected& low, const Projected& high, double v)
{
    const double fraction = (v - low.v) / (high.v - low.v);
    return {std::lerp(low.u, high.u, fraction), v, std::lerp(low.along, high.along, fraction)};
}

// Cuts the projected triangle along the horizontal line at the height v. Returns the left and the right end of the cut,
// or nothing if the whole triangle is on one side of the line.
std::optional<std::array<InsideGrid::Projected, 2>> InsideGrid::CutHorizontally(const int* triangle, double v) const
{
    const std::array<Projected, 3> corners{Corner(triangle[0]), Corner(triangle[1]), Corner(triangle[2])};
    std::array<Projected, 2> ends;
    int found = 0;   // either two edges cross the line, or none
    for (int i = 0; i < 3; ++i) {
        const Projected &from = corners[i], &to = corners[(i + 1) % 3];
        const bool crossesLine = (from.v > v) != (to.v > v);
        if (!crossesLine)
            continue;
        // PointOnEdge needs the lower end first.
        ends[found] = from.v > to.v ? PointOnEdge(to, from, v) : PointOnEdge(from, to, v);
        ++found;
    }
    if (found == 0)
        return std::nullopt;
    if (ends[0].u > ends[1].u)
        std::swap(ends[0], ends[1]);
    return ends;
}

// Returns where the line in the direction (1, 1, 1) through the point crosses the triangle, as the coordinate `along`,
// or nothing if it doesn't.
std::optional<double> InsideGrid::FindCrossing(const int* triangle, const Projected& point) const
{
    const auto cut = CutHorizontally(triangle, point.v);
    if (!cut)
        return std::nullopt;
    const auto& [left, right] = *cut;
    // The right end belongs to the neighbouring triangle. Otherwise, IsInside would count a crossing at their edge
    // twice.
    const bool isOnCut = point.u >= left.u && point.u < right.u;
    if (!isOnCut)
        return std::nullopt;
    return std::lerp(left.along, right.along, (point.u - left.u) / (right.u - left.u));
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
