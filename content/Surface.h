#pragma once

#include "AreaModel.h"

namespace osmara::content {

// Values at the voxels in a section of a grid. They are below 0 inside a shape.
struct Field {
    glm::ivec3 begin{0}, size{0};
    std::vector<float> values;

    float& At(int x, int y, int z) { return values[Index(x, y, z)]; }
    float At(int x, int y, int z) const { return values[Index(x, y, z)]; }

private:
    size_t Index(int x, int y, int z) const
    {
        return (size_t(z - begin.z) * size_t(size.y) + size_t(y - begin.y)) * size_t(size.x) + size_t(x - begin.x);
    }
};

// Makes a closed surface around all values below 0, or returns null if there are none. Its points are in the same
// coordinates as Grid::Centre. To save triangles, the surface may deviate by up to the tolerance.
vtkSmartPointer<vtkPolyData> MakeSurface(const Field& field, const Grid& grid, double toleranceMm = 1);

bool IsClosed(vtkPolyData* surface);
double SignedVolume(vtkPolyData* surface);   // above 0 when it faces outwards

}
