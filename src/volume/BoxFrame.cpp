#include "volume/BoxFrame.h"

#include "gl/mesh/MeshShapes.h"

#include <vtkAppendPolyData.h>
#include <vtkNew.h>
#include <vtkPolyData.h>

namespace osmara {

std::shared_ptr<ComplexObject> MakeBoxFrame(const BoxCorners& corners)
{
    static constexpr int edges[12][2] = {{0, 1}, {0, 2}, {0, 3}, {4, 7}, {5, 7}, {6, 7},
                                         {1, 4}, {1, 5}, {2, 4}, {2, 6}, {3, 5}, {3, 6}};
    vtkNew<vtkAppendPolyData> frame;
    for (const auto& edge : edges)
        frame->AddInputData(MakeCylinderObject(corners[edge[0]], corners[edge[1]], 0.5)->GetPolyData());
    frame->Update();
    return std::make_shared<ComplexObject>(frame->GetOutput(), true);
}

}
