#include "gl/ComplexObject.h"
#include "gl/CurrentProgram.h"
#include "gl/GLContext.h"
#include "gl/MeshCut.h"
#include "gl/MeshGeometry.h"
#include "gl/Shader.h"

#include <vtkCellArray.h>
#include <vtkCellArrayIterator.h>
#include <vtkFloatArray.h>
#include <vtkPointData.h>
#include <vtkPolyData.h>

namespace osmara {

namespace {

constexpr GLuint RestartIndex = 0xFFFFFFFF;

// The point ids of all cells, parted by the restart index.
std::vector<GLuint> ListIndices(vtkCellArray* cells)
{
    std::vector<GLuint> indices;
    const auto cell = vtk::TakeSmartPointer(cells->NewIterator());
    for (cell->GoToFirstCell(); !cell->IsDoneWithTraversal(); cell->GoToNextCell()) {
        vtkIdType size = 0;
        const vtkIdType* ids = nullptr;
        cell->GetCurrentCell(size, ids);
        if (!indices.empty())
            indices.push_back(RestartIndex);
        indices.insert(indices.end(), ids, ids + size);
    }
    return indices;
}

void Fill(BufferName& buffer, GLenum target, const void* data, size_t size)
{
    if (!buffer)
        buffer.Create();
    glBindBuffer(target, buffer);
    glBufferData(target, static_cast<GLsizeiptr>(size), data, GL_STATIC_DRAW);
}

void FillPoints(BufferName& buffer, const float* points, vtkIdType count)
{
    Fill(buffer, GL_ARRAY_BUFFER, points, size_t(count) * 3 * sizeof(float));
}

void SetSolidColour(const Color& colour)
{
    const glm::vec4 value = ColorToVec4(colour);
    const GLint location = CurrentShader    ? CurrentShader->GetUniformLocation("SolidColor")
                           : CurrentProgram ? glGetUniformLocation(CurrentProgram, "SolidColor")
                                            : -1;
    if (location >= 0)
        glUniform4f(location, value.r, value.g, value.b, value.a);
    glColor4ub(colour.r, colour.g, colour.b, colour.a);   // some programs read the vertex colour instead
}

void DrawIndexed(GLenum mode, GLuint vertexArray, GLsizei count)
{
    glBindVertexArray(vertexArray);
    glDrawElements(mode, count, GL_UNSIGNED_INT, nullptr);
    glBindVertexArray(0);
}

}

void BeginPrimitiveRestart()
{
    glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_NORMAL_ARRAY);
    glEnable(GL_PRIMITIVE_RESTART);
    glPrimitiveRestartIndex(RestartIndex);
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
    GLuint drawn = 0;
    GLsizei drawnCount = 0;
    {
        MutexLock guard(lock);
        drawn = vertexArray;
        drawnCount = indexCount;
    }
    if (drawn)
        DrawIndexed(GL_TRIANGLES, drawn, drawnCount);
}

// A vertex array exists only in the context that made it, and meshes are drawn in the main one.
void ComplexObject::CreateBuffers()
{
    if (!IsMainContextCurrent())
        return;
    MutexLock guard(lock);
    if (vertexArray || !geometry)
        return;

    // Where there are only triangles, VTK's own list can be drawn as it is.
    std::vector<GLuint> indices;
    const void* indexData = geometry->triangles.Data();
    size_t count = 3 * geometry->triangles.Count();
    if (geometry->polyData->GetPolys()->IsHomogeneous() != 3) {
        indices = ListIndices(geometry->polyData->GetPolys());
        indexData = indices.data();
        count = indices.size();
    }
    vertexArray.Create();
    glBindVertexArray(vertexArray);
    glEnableClientState(GL_VERTEX_ARRAY);
    FillPoints(vertexBuffer, geometry->points, geometry->pointCount);
    glVertexPointer(3, GL_FLOAT, 0, nullptr);

    auto* normals = vtkFloatArray::SafeDownCast(geometry->polyData->GetPointData()->GetNormals());
    if (normals && normals->GetNumberOfTuples() == geometry->pointCount) {
        glEnableClientState(GL_NORMAL_ARRAY);
        FillPoints(normalBuffer, normals->GetPointer(0), geometry->pointCount);
        glNormalPointer(GL_FLOAT, 0, nullptr);
    }
    Fill(indexBuffer, GL_ELEMENT_ARRAY_BUFFER, indexData, count * sizeof(GLuint));
    indexCount = static_cast<GLsizei>(count);
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);   // else drawing from client memory reads from it
}

void ComplexObject::UpdateSection(const String& name, const glm::dmat4& matrix, const CuttingPlane& plane)
{
    const auto mesh = Geometry();
    MutexLock guard(lock);
    const auto [entry, isNew] = sections.try_emplace(name);
    Section& section = entry->second;
    if (!isNew && section.matrix == matrix && section.plane == plane)
        return;
    section.matrix = matrix;
    section.plane = plane;
    section.count = 0;
    const vtkSmartPointer<vtkPolyData> cut = mesh ? CutPolyData(mesh->polyData, matrix, plane) : nullptr;
    if (!cut)
        return;

    const std::vector<GLuint> indices = ListIndices(cut->GetLines());
    if (!section.vertexArray)
        section.vertexArray.Create();
    glBindVertexArray(section.vertexArray);
    glEnableClientState(GL_VERTEX_ARRAY);
    FillPoints(section.vertexBuffer, vtkFloatArray::SafeDownCast(cut->GetPoints()->GetData())->GetPointer(0),
               cut->GetNumberOfPoints());
    glVertexPointer(3, GL_FLOAT, 0, nullptr);
    Fill(section.indexBuffer, GL_ELEMENT_ARRAY_BUFFER, indices.data(), indices.size() * sizeof(GLuint));
    section.count = static_cast<GLsizei>(indices.size());
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void ComplexObject::DrawSection(const String& name, const Color& colour, const glm::dmat4& matrix,
                                const CuttingPlane& plane)
{
    UpdateSection(name, matrix, plane);
    GLuint drawn = 0;
    GLsizei drawnCount = 0;
    {
        MutexLock guard(lock);
        if (const auto entry = sections.find(name); entry != sections.end()) {
            drawn = entry->second.vertexArray;
            drawnCount = entry->second.count;
        }
    }
    if (drawnCount == 0)
        return;
    if (CurrentShader)
        CurrentShader->SetUniformColor("SolidColor", colour);
    DrawIndexed(GL_LINE_STRIP, drawn, drawnCount);
}

}
