#pragma once

#include <vtkSmartPointer.h>

#include <string_view>

class vtkPolyData;

namespace osmara {

// Points, cells and normals from the contents of a legacy VTK file, ASCII or binary, of all versions up to 5.1. Null,
// with a log line, when anything in it is missing or makes no sense. (VTK's own reader reads on in freed memory then.)
vtkSmartPointer<vtkPolyData> ReadMeshText(std::string_view text);

}
