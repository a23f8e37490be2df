#pragma once

#include "gl/mesh/CuttingPlane.h"

#include <vtkSmartPointer.h>

class vtkPolyData;

namespace osmara {

// The lines in which a plane cuts a mesh that the matrix has placed, in the mesh's own space. Null when it misses.
vtkSmartPointer<vtkPolyData> CutPolyData(vtkPolyData* polyData, const glm::dmat4& matrix, const CuttingPlane& plane);

}
