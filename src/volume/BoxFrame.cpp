#include "volume/BoxFrame.h"

#include "gl/mesh/MeshShapes.h"

#include <vtkAppendPolyData.h>
#include <vtkNew.h>
#include <vtkPolyData.h>

namespace osmara {

std::shared_ptr<ComplexObject> MakeBoxFrame(const BoxCorners& corners)
{
    // Pairs of indices into `corners`, whose order is 000 001 010 100 011 101 110 111 (x, y, z).
    static constexpr int edges[12][2] = {{0, 1}, {0, 2}, {0, 3}, {4, 7}, {5, 7}, {6, 7},
                                         {1, 4}, {1, 5}, {2, 4}, {2, 6}, {3, 5}, {3, 6}};
    constexpr double radiusMm = 0.5;
    vtkNew<vtkAppendPolyData> frame;
    for (const auto& [from, to] : edges)
        frame->AddInputData(MakeCylinderObject(corners[from], corners[to], radiusMm)->GetPolyData());
    frame->Update();
    const bool isClosed = true;
    return std::make_shared<ComplexObject>(frame->GetOutput(), isClosed);
}

}
