#include "gl/mesh/TriangleList.h"

#include <vtkCellArray.h>
#include <vtkCellArrayIterator.h>

namespace osmara {

// Splits each polygon into triangles that all begin at its first point. Returns their point ids, three for each.
static std::vector<int> SplitIntoFans(vtkCellArray* polygons)
{
    std::vector<int> triangles;
    const auto iterator = vtk::TakeSmartPointer(polygons->NewIterator());
    for (iterator->GoToFirstCell(); !iterator->IsDoneWithTraversal(); iterator->GoToNextCell()) {
        vtkIdType pointCount = 0;
        const vtkIdType* polygon = nullptr;
        iterator->GetCurrentCell(pointCount, polygon);
        for (vtkIdType i = 2; i < pointCount; ++i)
            triangles.insert(triangles.end(), {int(polygon[0]), int(polygon[i - 1]), int(polygon[i])});
    }
    return triangles;
}

// Uses VTK's own list if it has the right format, and otherwise makes a new one, `fans`. `ids` points into one of the
// two, so neither may change afterwards.
TriangleList::TriangleList(vtkCellArray* polygons)
{
    const bool hasOnlyTriangles = polygons->IsHomogeneous() == 3;   // all polygons have three points
    if (hasOnlyTriangles && !polygons->IsStorage64Bit()) {
        ownedByVtk = polygons;
        ids = polygons->GetConnectivityArray32()->GetPointer(0);
        count = static_cast<size_t>(polygons->GetNumberOfCells());
    } else {
        fans = SplitIntoFans(polygons);
        ids = fans.data();
        count = fans.size() / 3;
    }
}

// Don't change the result: it may be VTK's own list, which this object uses, too.
vtkSmartPointer<vtkCellArray> TriangleList::AsCells() const
{
    if (ownedByVtk)
        return ownedByVtk;
    const auto cells = vtkSmartPointer<vtkCellArray>::New();
    for (size_t i = 0; i < count; ++i) {
        const int* triangle = (*this)[i];
        cells->InsertNextCell({triangle[0], triangle[1], triangle[2]});
    }
    return cells;
}

}
