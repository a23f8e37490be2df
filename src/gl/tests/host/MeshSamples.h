#pragma once

#include "gl/mesh/ComplexObject.h"
#include "gl/shaders/Shader.h"

#include <vtkCleanPolyData.h>
#include <vtkCubeSource.h>
#include <vtkNew.h>
#include <vtkPolyData.h>
#include <vtkSphereSource.h>
#include <vtkTriangleFilter.h>

namespace osmara {

inline std::shared_ptr<ComplexObject> MakeBox(const glm::dvec3& low, const glm::dvec3& high)
{
    vtkNew<vtkCubeSource> cube;
    cube->SetBounds(low.x, high.x, low.y, high.y, low.z, high.z);
    vtkNew<vtkTriangleFilter> triangles;
    triangles->SetInputConnection(cube->GetOutputPort());
    vtkNew<vtkCleanPolyData> welded;   // without this, each face has its own copies of the corners
    welded->SetInputConnection(triangles->GetOutputPort());
    welded->Update();
    return std::make_shared<ComplexObject>(welded->GetOutput(), false);
}

// Returns a closed ball with about `triangleCount` triangles.
inline std::shared_ptr<ComplexObject> MakeBall(const glm::dvec3& centre, double radius, int triangleCount = 1000)
{
    vtkNew<vtkSphereSource> ball;
    ball->SetCenter(centre.x, centre.y, centre.z);
    ball->SetRadius(radius);
    const int steps = static_cast<int>(std::sqrt(triangleCount / 2.0));
    ball->SetThetaResolution(steps);
    ball->SetPhiResolution(steps);
    ball->Update();
    return std::make_shared<ComplexObject>(ball->GetOutput(), false);
}

// The program draws everything in the colour of its uniform "SolidColor".
inline std::shared_ptr<Shader> MakeOneColourShader()
{
    return MakeShader(
        {"#version 330 compatibility\nvoid main() { gl_Position = ftransform(); }\n", "",
         "#version 330 compatibility\nuniform vec4 SolidColor;\nvoid main() { gl_FragColor = SolidColor; }\n"});
}

}
