#include "gl/GLContext.h"
#include "gl/mesh/ComplexObject.h"
#include "gl/mesh/MeshCut.h"
#include "gl/mesh/MeshGeometry.h"
#include "gl/shaders/CurrentProgram.h"
#include "gl/shaders/Shader.h"

#include <vtkCellArray.h>
#include <vtkCellArrayIterator.h>
#include <vtkFloatArray.h>
#include <vtkPointData.h>
#include <vtkPolyData.h>

#include <span>

namespace osmara {

namespace {

// The point ids of all polygons or lines, with the restart index between them, at which OpenGL begins the next one.
std::vector<GLuint> ListIndices(vtkCellArray* cells)
{
    std::vector<GLuint> indices;
    const auto iterator = vtk::TakeSmartPointer(cells->NewIterator());
    for (iterator->GoToFirstCell(); !iterator->IsDoneWithTraversal(); iterator->GoToNextCell()) {
        vtkIdType size = 0;
        const vtkIdType* ids = nullptr;
        iterator->GetCurrentCell(size, ids);
        if (!indices.empty())
            indices.push_back(SimpleObject::RestartIndex);
        indices.insert(indices.end(), ids, ids + size);
    }
    return indices;
}

// Empty if the array is null or has another type than float.
std::span<const float> FloatsOf(vtkDataArray* array)
{
    auto* floats = vtkFloatArray::SafeDownCast(array);
    if (!floats)
        return {};
    return {floats->GetPointer(0), size_t(floats->GetNumberOfValues())};
}

constexpr GLint NoUniform = -1;

// Returns the location of the colour in the program in use, or NoUniform if it has none or the fixed pipeline is in
// use.
GLint FindSolidColourUniform()
{
    if (CurrentShader)
        return CurrentShader->GetUniformLocation("SolidColor");
    if (CurrentProgram)   // a program that doesn't belong to a Shader
        return glGetUniformLocation(CurrentProgram, "SolidColor");
    return NoUniform;
}

void SetSolidColour(const Color& colour)
{
    const glm::vec4 value = ColorToVec4(colour);
    const GLint location = FindSolidColourUniform();
    if (location != NoUniform)
        glUniform4f(location, value.r, value.g, value.b, value.a);
    glColor4ub(colour.r, colour.g, colour.b, colour.a);   // for the fixed pipeline, and programs without that uniform
}

}

// Call this before drawing meshes, and EndPrimitiveRestart afterwards, which pops the attributes that are pushed here.
// In between, OpenGL begins a new polygon or outline at each restart index.
void BeginPrimitiveRestart()
{
    glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_NORMAL_ARRAY);
    glEnable(GL_PRIMITIVE_RESTART);
    glPrimitiveRestartIndex(SimpleObject::RestartIndex);
}

void EndPrimitiveRestart()
{
    glDisable(GL_PRIMITIVE_RESTART);
    glPopClientAttrib();
}

void ComplexObject::Draw(const Color& colour)
{
    SetSolidColour(colour);
    CreateBuffers();
    DrawTriangles();
}

void ComplexObject::DrawTriangles() const
{
    MutexLock guard(lock);
    surface.Draw();
}

// Copies the mesh to the graphics card when it is first drawn. Only the main thread's context can do this, because
// other contexts don't share its vertex arrays.
void ComplexObject::CreateBuffers()
{
    MutexLock guard(lock);
    if (surface.IsFilled() || !geometry || !IsMainContextCurrent())
        return;

    const std::span<const float> points = FloatsOf(geometry->polyData->GetPoints()->GetData());
    std::span<const float> normals = FloatsOf(geometry->polyData->GetPointData()->GetNormals());
    if (normals.size() != points.size())
        normals = {};   // the mesh has none

    vtkCellArray* polygons = geometry->polyData->GetPolys();
    const bool hasOnlyTriangles = polygons->IsHomogeneous() == 3;
    if (hasOnlyTriangles) {   // VTK's own list can be drawn as it is: no id is negative, so the sign doesn't matter
        const auto* ids = reinterpret_cast<const GLuint*>(geometry->triangles.Data());
        surface.Fill(points, normals, {ids, 3 * geometry->triangles.Count()});
    } else {
        surface.Fill(points, normals, ListIndices(polygons));
    }
}

// Computes the outline in which the plane cuts the transformed mesh, unless the view's last outline is still valid.
// `name` is the name of the view: each view keeps its own outline, because each has another plane.
void ComplexObject::UpdateSection(const String& name, const glm::dmat4& matrix, const CuttingPlane& plane)
{
    MutexLock guard(lock);
    const auto [entry, isNew] = sections.try_emplace(name);
    Section& section = entry->second;
    const bool isUpToDate = !isNew && section.matrix == matrix && section.plane == plane;
    if (isUpToDate)
        return;
    section.matrix = matrix;
    section.plane = plane;

    // Null if the plane misses the mesh.
    const vtkSmartPointer<vtkPolyData> cut = geometry ? CutPolyData(geometry->polyData, matrix, plane) : nullptr;
    section.isEmpty = !cut;
    if (cut) {
        constexpr std::span<const float> noNormals;
        section.outline.Fill(FloatsOf(cut->GetPoints()->GetData()), noNormals, ListIndices(cut->GetLines()));
    }
}

// Draws the outline in which the plane cuts the transformed mesh. `name` is the name of the view, for UpdateSection.
void ComplexObject::DrawSection(const String& name, const Color& colour, const glm::dmat4& matrix,
                                const CuttingPlane& plane)
{
    UpdateSection(name, matrix, plane);
    if (CurrentShader)
        CurrentShader->SetUniformColor("SolidColor", colour);
    MutexLock guard(lock);
    const auto section = sections.find(name);
    const bool isCleared = section == sections.end();   // by another thread, after UpdateSection
    if (!isCleared && !section->second.isEmpty)
        section->second.outline.Draw();
}

}
