#include "gl/TriangleList.h"

#include <vtkCellArray.h>
#include <vtkCellArrayIterator.h>

namespace osmara {

TriangleList::TriangleList(vtkCellArray* polygons)
{
    if (!polygons->IsStorage64Bit() && polygons->IsHomogeneous() == 3) {
        keptAlive = polygons;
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

}
