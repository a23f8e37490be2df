#pragma once

#include <vtkSmartPointer.h>

#include <cstddef>
#include <vector>

class vtkCellArray;

namespace osmara {

// The triangles of a poly data's polygons, three point ids each. VTK's own list is used where it holds nothing but
// triangles; other polygons are fanned out around their first point.
class TriangleList {
public:
    explicit TriangleList(vtkCellArray* polygons);
    TriangleList(const TriangleList&) = delete;
    TriangleList& operator=(const TriangleList&) = delete;

    size_t Count() const { return count; }
    const int* operator[](size_t index) const { return ids + 3 * index; }
    const int* Data() const { return ids; }
    vtkSmartPointer<vtkCellArray> AsCells() const;   // for filters that take nothing else

private:
    vtkSmartPointer<vtkCellArray> ownedByVtk;   // null where there are fans
    std::vector<int> fans;
    const int* ids = nullptr;
    size_t count = 0;
};

}
