#pragma once

#include <glm/glm.hpp>
#include <vtkMatrix4x4.h>
#include <vtkNew.h>
#include <vtkSmartPointer.h>
#include <vtkTransform.h>

namespace osmara {

inline vtkSmartPointer<vtkTransform> MakeVtkTransform(const glm::dmat4& matrix)
{
    vtkNew<vtkMatrix4x4> copy;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            copy->SetElement(row, column, matrix[column][row]);   // a glm matrix consists of columns
    const auto transform = vtkSmartPointer<vtkTransform>::New();
    transform->SetMatrix(copy);
    return transform;
}

}
