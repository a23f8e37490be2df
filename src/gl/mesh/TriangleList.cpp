#include "gl/mesh/TriangleList.h"

#include <vtkCellArray.h>
#include <vtkCellArrayIterator.h>

namespace osmara {

TriangleList::TriangleList(vtkCellArray* polygons)
{
    if (!polygons->IsStorage64Bit() && polygons->IsHomogeneous() == 3) {
        ownedByVtk = polygons;
        ids = polygons->GetConnectivityArray32()->GetPointer(0);
        count = static_cast<size_t>(polygons->GetNumberOfCells());
        return;
    }

    const auto cells = vtk::TakeSmartPointer(polygons->NewIterator());
    for (cells->GoToFirstCell(); !cells->IsDoneWithTraversal(); cells->GoToNextCell()) {
        vtkIdType size = 0;
        const vtkIdType* polygon = nullptr;
        cells->GetCurrentCell(size, polygon);
        for (vtkIdType i = 2; i < size; ++i)
            fans.insert(fans.end(), {int(polygon[0]), int(polygon[i - 1]), int(polygon[i])});
    }
    ids = fans.data();
    count = fans.size() / 3;
}

vtkSmartPointer<vtkCellArray> TriangleList::AsCells() const
{
    if (ownedByVtk)
        return ownedByVtk;
    const auto cells = vtkSmartPointer<vtkCellArray>::New();
    for (size_t i = 0; i < count; ++i)
        cells->InsertNextCell({(*this)[i][0], (*this)[i][1], (*this)[i][2]});
    return cells;
}

}
